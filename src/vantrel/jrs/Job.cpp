#include "vantrel/jrs/Job.h"

#include <algorithm>
#include <exception>

#include "vantrel/common/log.h"
#include "vantrel/common/type_name.h"
#include "vantrel/jrs/detail/Scheduler.h"

namespace vantrel::jrs {

static_assert(static_cast<std::uint8_t>(Job::Status::SUCCESS) == detail::status_success);

std::shared_ptr<Job> make_job(JobSystem& jobs, std::string name, std::string info) {
    return detail::scheduler_of(jobs)->make_job(std::move(name), std::move(info));
}

std::shared_ptr<Job> make_gpu_job(JobSystem& jobs, const GpuJobSettings& settings, std::string name, std::string info) {
    auto job = make_job(jobs, std::move(name), std::move(info));
    job->kind = Job::Kind::GPU;
    job->priority = settings.priority;
    job->weight = settings.weight;
    return job;
}

Job::Job(std::shared_ptr<detail::Scheduler> scheduler) : scheduler_(std::move(scheduler)) {}

Job::~Job() { release_everything(); }

void Job::check_no_typed_dependencies() const {
    VANTREL_ASSERT(std::ranges::none_of(dependencies_, &Dependency::typed), "Dependencies already set");
}

void Job::add_dependency(const detail::StrongRef& dependency, bool is_optional, bool typed) {
    VANTREL_ASSERT(dependency, "resource defined");
    if (dependency->identity().value_type->gpu) kind = Kind::GPU;
    dependencies_.push_back({dependency, is_optional, typed});
    pending_.fetch_add(1, std::memory_order_relaxed);
    if (!dependency->add_dependent(shared_from_this())) release_one_dependency();
}

void Job::add_product(const detail::StrongRef& product, const detail::ValueType& type, bool is_optional) {
    VANTREL_ASSERT(product || is_optional, "resource defined");
    products_.push_back({detail::WeakRef(product.get()), &type, is_optional});
    if (!product) return;
    if (type.gpu) kind = Kind::GPU;
    product->set_producer(*this);
}

void Job::install_task(std::unique_ptr<detail::Task> task, std::span<const detail::TaskParameter> parameters) {
    task_ = std::move(task);
    task_parameters_ = parameters;
}

void Job::check_task_parameters() const {
    VANTREL_ASSERT(task_ != nullptr, "Job does not have a task set.");
    using Role = detail::ParameterRole;
    auto dependency = dependencies_.begin();
    auto product = products_.begin();
    const auto skip_untyped = [&] {
        dependency = std::find_if(dependency, dependencies_.end(), [](const auto& next) { return next.typed; });
    };
    for (const detail::TaskParameter& parameter : task_parameters_) {
        if (parameter.role == Role::PRODUCT) {
            VANTREL_ASSERT(product != products_.end() && product->type == parameter.type, "No product pack set.");
            ++product;
        } else {
            skip_untyped();
            VANTREL_ASSERT(dependency != dependencies_.end() &&
                               dependency->ref->identity().value_type == parameter.type &&
                               dependency->optional == (parameter.role == Role::OPTIONAL_DEPENDENCY),
                           "No dependency pack set.");
            ++dependency;
        }
    }
    skip_untyped();
    VANTREL_ASSERT(dependency == dependencies_.end() && product == products_.end(), "Not a simple task.");
}

void Job::submit() {
    const auto self = shared_from_this();
    scheduler_->submit({&self, 1});
}

bool Job::change_status(Status from, Status to) { return status_.compare_exchange_strong(from, to); }

bool Job::is_abandoned() const {
    return std::ranges::any_of(products_,
                               [](const Product& product) { return product.ref && !product.ref->is_owned(); });
}

void Job::fail_products(bool all, const Error& error) {
    for (const Product& product : products_) {
        if (const auto ref = product.ref.lock()) ref->fail_if_pending(error, all ? nullptr : this);
    }
}

Job::Status Job::run() {
    auto& log = log::jrs();

    std::vector<detail::StrongRef> products;
    products.reserve(products_.size());
    for (const Product& product : products_) {
        products.push_back(product.ref.lock());
        if (products.back() || !product.ref) continue;
        log.debug("Job {} (\"{}\";\"{}\") was unable to launch: not all products locked.", static_cast<void*>(this),
                  name, info);
        fail_products(false, Error{.context = "jrs",
                                   .message = "not all products locked",
                                   .system_error = std::make_error_code(std::errc::operation_canceled)});
        return Status::CANCELLED;
    }

    std::vector<detail::StrongRef> dependencies;
    dependencies.reserve(dependencies_.size());
    const Error* dependency_error = nullptr;
    for (const Dependency& dependency : dependencies_) {
        const Error* error = dependency.ref->error();
        if (error && !dependency.optional) {
            const auto& identity = dependency.ref->identity();
            log.log(detail::log_level_of(*error), "Dependency \"{}\" \"{}\" ({}) not ready or failed. has_error: {}",
                    identity.name, identity.info, pretty_type_name(*identity.value_type->type), true);
            if (!dependency_error) dependency_error = error;
        }
        if (dependency.typed) dependencies.push_back(dependency.ref);
    }
    if (dependency_error) {
        log.debug("Job {} (\"{}\";\"{}\") was unable to launch: not all dependencies were produced.",
                  static_cast<void*>(this), name, info);
        fail_products(false, *dependency_error);
        return Status::FAILED;
    }

    log.debug("Job {} (\"{}\";\"{}\") task-body started.", static_cast<void*>(this), name, info);
    auto status = Status::FAILED;
    Error error{.context = "jrs", .message = "job did not produce product"};
    try {
        status = static_cast<Status>(task_->run({.dependencies = dependencies, .products = products}));
        VANTREL_ASSERT(status >= Status::SUCCESS, "A task ends with SUCCESS, FAILED or CANCELLED");
    } catch (const ErrorException& exception) {
        error = exception.error();
        log.error("Job '{}' \"{}\" failed: {}", name, info, error);
    } catch (const std::exception& exception) {
        error.message = describe(exception);
        log.error("Job '{}' \"{}\" ended with an exception: {}", name, info, error.message);
    }

    std::size_t missing = 0;
    for (const auto& product : products) {
        if (!product || !product->is_pending_product_of(*this)) continue;
        missing++;
        if (status != Status::SUCCESS) continue;
        const auto& identity = product->identity();
        log.error("Job '{}' did not produce product '{}' of type {}.", name, identity.name,
                  pretty_type_name(*identity.value_type->type));
    }
    if (missing == 0) return status;
    if (status == Status::SUCCESS) {
        log.error("Job '{}' did not produce {} product(s).", name, missing);
        status = Status::FAILED;
    }
    fail_products(false, error);
    return status;
}

void Job::release_everything() {
    products_.clear();
    task_.reset();
    dependencies_.clear();
    priority_function = nullptr;
    gate = nullptr;
    semaphore_token.reset();
}

}  // namespace vantrel::jrs
