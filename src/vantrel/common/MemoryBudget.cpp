#include "vantrel/common/MemoryBudget.h"

#include <algorithm>
#include <utility>

namespace vantrel {

struct MemoryBudget::State {
    using Answers = std::vector<std::pair<Answering, Answer>>;

    std::uint64_t sum(bool with_waiting) const {
        std::uint64_t bytes = 0;
        for (const Claim* claim : claims) bytes += with_waiting || !claim->is_waiting_ ? claim->size_bytes_ : 0;
        return bytes;
    }
    /// Null when nobody waits.
    Claim* find_next() const {
        Claim* next = nullptr;
        for (Claim* claim : claims) {
            if (claim->is_waiting_ && (!next || claim->turn_ < next->turn_)) next = claim;
        }
        return next;
    }
    /// Null when what others have will get free.
    Claim* find_hopeless_export() const {
        Claim* const next = find_next();
        if (!next || next->turn_ == Turn::shown || next->turn_ == Turn::neighbour) return nullptr;
        const auto is_in_the_way = [](const Claim* claim) { return !claim->is_waiting_ && claim->size_bytes_ > 0; };
        const auto one = std::ranges::find_if(claims, is_in_the_way);
        const bool is_shown_alone = std::ranges::count_if(claims, is_in_the_way) == 1 && (*one)->turn_ == Turn::shown;
        return is_shown_alone ? next : nullptr;
    }
    static void answer(Claim& claim, Answer answer, Answers& answers) {
        claim.is_waiting_ = false;
        if (answer == Answer::refused) claim.size_bytes_ = 0;
        answers.emplace_back(claim.answer_, answer);
    }
    /// Nobody overtakes the first: it would never get its part.
    void serve(Answers& answers) {
        while (Claim* const next = find_next()) {
            const std::uint64_t given = sum(false);
            if (given > 0 && given + next->size_bytes_ > read_room().most_bytes) return;
            answer(*next, Answer::given, answers);
        }
    }

    std::mutex mutex;
    std::function<Room()> read_room;
    /// In the order in which they came.
    std::vector<Claim*> claims;
};

namespace {

/// Changes the state, then gives the answers that follow, without the lock.
template <typename Change>
void change(MemoryBudget::State& state, Change&& change_state) {
    std::vector<std::pair<MemoryBudget::Answering, MemoryBudget::Answer>> answers;
    {
        const std::lock_guard lock(state.mutex);
        change_state(answers);
        state.serve(answers);
    }
    for (const auto& [answering, answer] : answers) answering(answer);
}

}  // namespace

MemoryBudget::MemoryBudget(std::function<Room()> read_room) : state_(std::make_shared<State>()) {
    state_->read_room = std::move(read_room);
}

MemoryBudget::Claim::Claim(std::shared_ptr<State> state, std::uint64_t size_bytes, Turn turn, Answering answer)
    : state_(std::move(state)), answer_(std::move(answer)), size_bytes_(size_bytes), turn_(turn) {
    change(*state_, [this](auto&) { state_->claims.push_back(this); });
}

MemoryBudget::Claim::~Claim() {
    change(*state_, [this](auto& answers) {
        std::erase(state_->claims, this);
        if (is_waiting_) answers.emplace_back(answer_, Answer::called_off);
    });
}

std::uint64_t MemoryBudget::Claim::size_bytes() const {
    const std::lock_guard lock(state_->mutex);
    return size_bytes_;
}

void MemoryBudget::Claim::raise(std::uint64_t size_bytes, Turn turn) {
    change(*state_, [&](auto&) {
        size_bytes_ = std::max(size_bytes_, size_bytes);
        turn_ = std::min(turn_, turn);
    });
}

std::function<MemoryBudget::Room()> MemoryBudget::exchange_room(std::function<Room()> read_room) {
    change(*state_, [&](auto&) { state_->read_room.swap(read_room); });
    return read_room;
}

std::shared_ptr<MemoryBudget::Claim> MemoryBudget::claim(std::uint64_t size_bytes, Turn turn, Answering answer) {
    return std::make_shared<Claim>(state_, size_bytes, turn, std::move(answer));
}

bool MemoryBudget::fits(std::uint64_t size_bytes) const {
    const std::lock_guard lock(state_->mutex);
    return state_->sum(true) + size_bytes <= state_->read_room().comfortable_bytes;
}

bool MemoryBudget::is_anyone_waiting() const {
    const std::lock_guard lock(state_->mutex);
    return state_->find_next() != nullptr;
}

std::optional<MemoryBudget::Turn> MemoryBudget::hopeless_export() const {
    const std::lock_guard lock(state_->mutex);
    const Claim* const claim = state_->find_hopeless_export();
    return claim ? std::optional(claim->turn_) : std::nullopt;
}

void MemoryBudget::refuse_hopeless_export() {
    change(*state_, [this](auto& answers) {
        if (Claim* const claim = state_->find_hopeless_export()) State::answer(*claim, Answer::refused, answers);
    });
}

}  // namespace vantrel
