#pragma once

#include <cstddef>
#include <cstdint>
#include <deque>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "kiv/geometry.h"
#include "kiv/widgets/FileBrowser.h"
#include "kiv/widgets/detail/folder_listing.h"

namespace kiv {

struct FolderNode {
    FolderNode* parent = nullptr;
    FolderEntry entry;
    std::vector<std::shared_ptr<FolderNode>> children;
    /// Its folder has been read.
    bool explored = false;
    /// Its folder is to be read or being read.
    bool queued = false;
    bool expanded = false;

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

/// The folders that the browser knows, and the requests that wait for folders to be read. One folder is read at a time,
/// on another thread; everything else happens on the main thread.
class FolderTree {
public:
    enum class Request { explore, expand, collapse, reveal, select, refresh };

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

    /// Carries the request out once all folders on the way are read.
    void request(Request kind, const std::filesystem::path& path);
    void set_expanded(FolderNode& node, bool expand);

    FolderNode& root() const { return *root_; }
    bool is_busy() const { return busy_; }

    /// The node shown at the top of the view.
    FolderNode* top;
    /// These may be null.
    FolderNode* highlighted = nullptr;
    FolderNode* hovered = nullptr;

private:
    struct QueuedRequest {
        Request kind;
        std::weak_ptr<FolderNode> node;
        /// What to look for from the node on; empty when the node itself is meant.
        std::filesystem::path path{};
    };
    struct Exploration;
    /// Tells a folder that has been read whether the tree is still there.
    struct Link {
        FolderTree* tree;
    };

    std::shared_ptr<FolderNode> share(FolderNode& node) const;
    void queue_exploration(FolderNode& node);
    void process_queue();
    void process(const QueuedRequest& request);
    void walk(const QueuedRequest& request, FolderNode& node);
    void act(Request kind, FolderNode& node);
    void slide(FolderNode& node, bool expand);
    void explore(const std::shared_ptr<FolderNode>& node);
    void finish(Exploration& exploration);
    void replace_children(FolderNode& node, std::vector<FolderEntry> entries);

    Owner owner_;
    bool show_files_;
    std::shared_ptr<FolderNode> root_;
    std::deque<QueuedRequest> queue_;
    bool busy_ = false;
    std::shared_ptr<Link> link_;
};

}  // namespace kiv
