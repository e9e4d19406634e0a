#include "quillfaren/diagnostics/detail/crash_report.h"

#include <fmt/ranges.h>
#include <pthread.h>

#include <cstring>
#include <exception>

#include "quillfaren/diagnostics/system_info.h"
#include "vantrel/common/stack_trace.h"
#include "vantrel/common/type_name.h"

namespace quillfaren::crash {
namespace {

constexpr const char* register_names[NGREG] = {"R8",  "R9",  "R10",    "R11", "R12",    "R13",     "R14", "R15",
                                               "RDI", "RSI", "RBP",    "RBX", "RDX",    "RAX",     "RCX", "RSP",
                                               "RIP", "EFL", "CSGSFS", "ERR", "TRAPNO", "OLDMASK", "CR2"};

const void* as_pointer(std::uintptr_t address) { return reinterpret_cast<const void*>(address); }

double as_gib(std::int64_t bytes) { return bytes < 0 ? -1.0 : static_cast<double>(bytes) / (1 << 30); }

void write_frame(ReportTee& report, std::size_t index, const vantrel::StackFrame& frame, std::string_view name) {
    if (name.empty()) name = "<no symbol>";
    const void* const address = as_pointer(frame.address);
    if (*frame.file) {
        report.print(" [{:3}] {:>16} | {}   @ {}:{}  in {}", index, address, name, frame.file, frame.line,
                     frame.object);
    } else {
        report.print(" [{:3}] {:>16} | {}   @ {}", index, address, name, frame.object);
    }
}

void write_processors(ReportTee& report) {
    report.print("############\n# CPU info #\n############");
    for (const auto& cpu : sysinfo::get_cpus()) {
        report.print("Id: {}\nVendor: {}\nModel: {}", cpu.id, cpu.vendor, cpu.model_name);
        report.print("Frequency: {} MHz (max: {} MHz)\n", cpu.regular_frequency_mhz, cpu.max_frequency_mhz);
        report.print("Logical cores: {}\nPhysical cores: {}\n", cpu.logical_cores, cpu.physical_cores);
        report.print("L1 Cache: {:16} B\nL2 Cache: {:16} B\nL3 Cache: {:16} B\n", cpu.l1_cache_bytes,
                     cpu.l2_cache_bytes, cpu.l3_cache_bytes);
        report.print("Flags: {}\n", fmt::join(cpu.flags, " "));
    }
}

void write_system(ReportTee& report) {
    report.print("###############\n# System info #\n###############");
    const auto os = sysinfo::get_os();
    report.print("Kernel: {}\nOS: {} {}\n{} bit\n", os.kernel, os.name, os.version, os.is_64_bit ? 64 : 32);

    const auto memory = sysinfo::get_memory();
    for (const auto& [name, bytes] :
         {std::pair{"Total", memory.total_bytes}, std::pair{"Avail", memory.available_bytes},
          std::pair{"Free", memory.free_bytes}}) {
        report.print("Memory Physical {:5}: {:20} Byte = {:12.1f} GiB", name, bytes, as_gib(bytes));
    }
    for (const auto& m : memory.modules) {
        report.print("Module {}:{:20} Byte = {:12.2f} GiB @ {:20} Hz ({} {})", m.id, m.size_bytes, as_gib(m.size_bytes),
                     m.frequency_hz, m.vendor, m.name);
    }
    report.newline();
}

void write_graphics_adapters(ReportTee& report) {
    const auto gpus = sysinfo::get_gpus();
    report.print("GPUs: {}", gpus.size());
    for (const auto& gpu : gpus) {
        report.print("  * {} {}\n    Driver: {}", gpu.vendor, gpu.name, gpu.driver_version);
        report.print("    Cores: {}\n    Frequency: {} MHz", gpu.cores, gpu.frequency_mhz);
        report.print("    Memory: {:10} Byte = {:.3f} GiB", gpu.memory_bytes, as_gib(gpu.memory_bytes));
    }
    report.newline();
}

}  // namespace

void write_cause(ReportTee& report, const Fault& fault) {
    if (fault.signal != 0) report.print(signal_line, fault.signal, ::sigdescr_np(fault.signal));
    if (!std::current_exception()) return;
    report.print("Uncaught std::exception:");
    try {
        throw;
    } catch (const std::exception& exception) {
        report.print("{}\n", exception.what());
    } catch (...) {
        report.print("<unknown exception>\n");
    }
}

void write_state(ReportTee& report, const Fault& fault, const BuildInfo& build) {
    const auto value_of = [&](int index) {
        return fault.machine ? static_cast<std::uint64_t>(fault.machine->gregs[index]) : 0;
    };
    report.print("## Version Info\n - Quillfaren: {}\n - Vantrel: {}", build.version, build.revision);
    report.print("IP: {}\nMEM: {}\n", as_pointer(value_of(REG_RIP)), fault.address);
    for (int index = 0; fault.machine && index < NGREG; ++index) {
        report.print("  {0:>10}: 0x{1:016x} = {1:20}", register_names[index], value_of(index));
    }
    report.newline();

    char name[128] = "";
    ::pthread_getname_np(::pthread_self(), name, sizeof name);
    report.print("Thread ID: {}\nThread Name: {}", ::pthread_self(), name);
}

void write_addresses(ReportTee& report, std::span<const std::uintptr_t> addresses) {
    report.print("Raw backtrace:");
    for (std::size_t i = 0; i < addresses.size(); ++i) report.print(" [{:3}] {:>16}", i, as_pointer(addresses[i]));
    report.print("\n");
}

void write_stack_trace(ReportTee& report, std::span<const std::uintptr_t> addresses, Names names) {
    report.print("Stacktrace:");
    std::size_t index = 0;
    for (const auto address : addresses) {
        for (const auto& frame : vantrel::resolve_address(address)) {
            if (names == Names::readable) {
                write_frame(report, index++, frame, vantrel::demangle(frame.symbol));
            } else {
                write_frame(report, index++, frame, frame.symbol);
            }
        }
    }
    report.print("\n");
}

void write_machine(ReportTee& report) {
    write_processors(report);
    write_system(report);
    write_graphics_adapters(report);
}

}  // namespace quillfaren::crash
