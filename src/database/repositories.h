#pragma once

#include <memory>
#include <mutex>

namespace orvedo::sales {
class SalesRepository;
}

namespace orvedo::database {

class SQLiteStore;

// The document store and the sales repository of the current binding. Ask anew for each piece of work; a
// worker keeps the pointers it started with while a rebind hands out new ones.
class Repositories {
public:
    std::shared_ptr<SQLiteStore> repo() const
    {
        const std::lock_guard lock(mutex_);
        return repo_;
    }
    std::shared_ptr<sales::SalesRepository> sales_repo() const
    {
        const std::lock_guard lock(mutex_);
        return sales_repo_;
    }
    void rebind(std::shared_ptr<SQLiteStore> repo, std::shared_ptr<sales::SalesRepository> sales_repo)
    {
        const std::lock_guard lock(mutex_);
        repo_ = std::move(repo);
        sales_repo_ = std::move(sales_repo);
    }

private:
    mutable std::mutex mutex_;
    std::shared_ptr<SQLiteStore> repo_;
    std::shared_ptr<sales::SalesRepository> sales_repo_;
};

}
