#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <vector>

#include "kiv/geometry.h"
#include "kiv/widgets/FileBrowser.h"
#include "kiv/widgets/detail/folder_listing.h"

namespace kiv {

struct FolderRequest {
    enum class Kind { expand, reveal, select, refresh };

    Kind kind;
    /// Later requests have higher numbers.
    std::uint64_t number;
    /// Empty for the node at which the request waits.
    std::filesystem::path path{};
};

struct FolderNode {
    FolderNode* parent = nullptr;
    FolderEntry entry;
    std::vector<std::shared_ptr<FolderNode>> children;
    /// Its folder has been read.
    bool explored = false;
    bool is_being_read = false;
    bool expanded = false;
    /// The last request before its folder was read last.
    std::uint64_t read_after = 0;
    /// For when its folder has been read.
    std::vector<FolderRequest> waiting;

    /// How far the children have slid out, from 0 to 1.
    float openness(std::uint64_t now_ms) const;
    bool is_sliding(std::uint64_t now_ms) const;
    bool is_inside(const FolderNode& ancestor) const;

    std::uint64_t slide_start_ms = 0;
    float slide_from = 0;
    float slide_to = 0;

    /// Where the browser shows it: the row, its parts, and the row with all below it.
    Rectangle row;
    Rectangle expander;
    Rectangle icon;
    Rectangle open_button;
    Rectangle subtree;
    /// Of the name, in the font size in which it was measured.
    float label_width = 0;
    float label_size = 0;
};

/// The folders that the browser knows, and the requests that wait for folders to be read. That happens on other
/// threads, and nobody waits for it: a folder on a dead network drive keeps only those requests that lead into it.
/// Everything else happens on the main thread.
class FolderTree {
public:
    using Request = FolderRequest::Kind;

    struct Owner {
        /// Has a folder read. Nothing happens while it is empty. Must outlive the tree.
        const std::function<void(FileSystemWorkerTask&)>& submitter;
        std::function<void(FileBrowserEvent)> report;
        /// Something looks different now.
        std::function<void()> changed;
    };

    FolderTree(Owner owner, bool show_files);
    ~FolderTree();
    FolderTree(const FolderTree&) = delete;
    FolderTree& operator=(const FolderTree&) = delete;

    /// Reads what the machine has unless that has begun.
    void start();
    /// Carries the request out once all folders on the way are read.
    void request(Request kind, const std::filesystem::path& path);

    // The same for a node in sight, at once; but a folder that is new must be read before it expands.
    void select(FolderNode& node);
    void reveal(FolderNode& node);
    /// What is expanded in it is read again too.
    void refresh(FolderNode& node);
    /// What is known of the folder shows while it is read again.
    void set_expanded(FolderNode& node, bool expand);

    FolderNode& root() const { return *root_; }

    /// The node shown at the top of the view.
    FolderNode* top;
    /// These may be null.
    FolderNode* highlighted = nullptr;
    FolderNode* hovered = nullptr;

private:
    struct Exploration;
    struct Link;

    std::shared_ptr<FolderNode> share(FolderNode& node) const;
    void carry_out(FolderRequest request, FolderNode& start);
    void act(const FolderRequest& request, FolderNode& node);
    void slide(FolderNode& node, bool expand);
    void read(FolderNode& node);
    void finish(Exploration& exploration);
    void replace_children(FolderNode& node, std::vector<FolderEntry> entries);

    Owner owner_;
    bool show_files_;
    std::shared_ptr<FolderNode> root_;
    std::uint64_t last_request_ = 0;
    // Which requests chose the top and the highlighted node. Earlier ones come too late.
    std::uint64_t selected_by_ = 0;
    std::uint64_t revealed_by_ = 0;
    std::shared_ptr<Link> link_;
};

}  // namespace kiv
