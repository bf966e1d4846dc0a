/*
 * Keeps passwords in the desktop's secret service through libsecret's blocking calls. An item is
 * found by two attributes, "service", which holds the label, and "account"; reading, listing and
 * deleting open a connection, then search or clear by them. What libsecret hands over is held in
 * Owned, so that early returns release it. The only state shared between calls is the flag in
 * existingItem that limits how often the person is asked to unlock.
 */
#include "platform/keychain/BaseKeychain.h"

#include <libsecret/secret.h>

#include <atomic>
#include <memory>

#include "core/base/ZoLog.h"

namespace kiv {
namespace {

// Releases each libsecret and GLib type in its own way; for a list, the items' references go along
// with its nodes.
struct Free {
  void operator()(GError* error) const { g_error_free(error); }
  void operator()(GHashTable* table) const { g_hash_table_unref(table); }
  void operator()(SecretValue* value) const { secret_value_unref(value); }
  void operator()(SecretService* service) const { g_object_unref(service); }
  void operator()(GList* items) const { g_list_free_full(items, g_object_unref); }
};
template <class T>
using Owned = std::unique_ptr<T, Free>;

// The schema of `secret-tool`, so that it finds our items, and we find its.
const SecretSchema kSchema = {
    "org.freedesktop.Secret.Generic",
    SECRET_SCHEMA_NONE,
    {{"service", SECRET_SCHEMA_ATTRIBUTE_STRING}, {"account", SECRET_SCHEMA_ATTRIBUTE_STRING}}};

// Takes over the error and frees it once its message has been copied into the result. Null is
// allowed and gives a general text.
std::unexpected<Error> failWith(GError* error, int64_t code, std::string_view text = "") {
  const Owned<GError> owned(error);
  return fail(BaseKeychain::errorDomain, code,
              fmt::format("{}{}", text, error ? error->message : "the keychain gives no reason"));
}

// Connects anew each time, because the keychain's program may have ended since. Null where the desktop has no keychain.
Owned<SecretService> openService() {
  GError* error = nullptr;
  Owned<SecretService> service(
      secret_service_open_sync(SECRET_TYPE_SERVICE, nullptr, SECRET_SERVICE_OPEN_SESSION, nullptr, &error));
  if (error) LOG_DEBUG("no keychain: {}", Owned<GError>(error)->message);
  return service;
}

// A null account leaves that attribute out, so the search matches the label's items of any
// account. The table frees its keys and values with g_free, so it must get copies, even of the
// literals.
Owned<GHashTable> attributes(const std::string& label, const std::string* account) {
  Owned<GHashTable> table(g_hash_table_new_full(g_str_hash, g_str_equal, g_free, g_free));
  g_hash_table_insert(table.get(), g_strdup("service"), g_strdup(label.c_str()));
  if (account) g_hash_table_insert(table.get(), g_strdup("account"), g_strdup(account->c_str()));
  return table;
}

Result<Owned<GList>> search(SecretService* service, const std::string& label, const std::string* account) {
  GError* error = nullptr;
  // Without SECRET_SEARCH_ALL only the first match would come back. Locked items are found as
  // well, since their attributes can be read. No match gives a null list, which is not an error.
  Owned<GList> items(secret_service_search_sync(service, &kSchema, attributes(label, account).get(), SECRET_SEARCH_ALL,
                                                nullptr, &error));
  if (error) return failWith(error, -1, "failed to query for keychain items: ");
  return items;
}

}  // namespace

Result<std::vector<std::string>> BaseKeychain::existingAccountNames(const std::string& label) {
  const auto service = openService();
  // Without a keychain there are no accounts: an empty list, not an error.
  if (!service) return {};
  const auto items = TRY(search(service.get(), label, nullptr));
  std::vector<std::string> accounts;
  for (const GList* each = items.get(); each; each = each->next) {
    // The account's text belongs to this table, so it is copied into the result before the table
    // goes.
    const Owned<GHashTable> found(secret_item_get_attributes(SECRET_ITEM(each->data)));
    if (const void* account = g_hash_table_lookup(found.get(), "account"))
      accounts.emplace_back(static_cast<const char*>(account));
  }
  return accounts;
}

Result<KeychainItem> BaseKeychain::existingItem(const std::string& label, const std::string& account) {
  // Shared by all threads and items of the process.
  static std::atomic<bool> hasAsked = false;
  const auto service = openService();
  const auto items = service ? TRY(search(service.get(), label, &account)) : nullptr;
  if (!items)
    return fail(errorDomain, code::kNotFound,
                fmt::format("No keychain item found with label '{}' and account '{}'", label, account));

  // The list owns the item, so it must stay alive until the secret has been read.
  const auto item = SECRET_ITEM(items->data);
  // The flag is touched only when the item is locked, and exchange lets just one of several
  // threads ask. After a refusal it stays set, so later calls fail with kLocked at once; when a
  // call finds the item unlocked, it is cleared and a later lock may ask again.
  if (secret_item_get_locked(item) && !hasAsked.exchange(true)) {
    // A list of one node on the stack, which must not be given to Owned.
    GList one{.data = item};
    secret_service_unlock_sync(service.get(), &one, nullptr, nullptr, nullptr);  // the item shows whether this worked
  }
  const auto text = fmt::format("Error reading keychain item with label={} account={}: ", label, account);
  if (secret_item_get_locked(item)) return fail(errorDomain, kLocked, text + "the keychain is locked");
  hasAsked = false;

  GError* error = nullptr;
  // The search brought no secrets, so this one is fetched now.
  if (!secret_item_load_secret_sync(item, nullptr, &error)) return failWith(error, -1, text);
  const Owned<SecretValue> value(secret_item_get_secret(item));
  gsize size = 0;
  const char* const data = secret_value_get(value.get(), &size);
  // The bytes belong to the SecretValue, so they are copied before it is released.
  return KeychainItem{label, account, Bytes(data, data + size)};
}

Result<KeychainItem> BaseKeychain::createOrUpdateItem(const std::string& label, const std::string& account,
                                                      ByteView passwordData) {
  if (passwordData.empty()) return fail(errorDomain, -1, "password for keychain item may not be nil");
  LOG_DEBUG("adding keychain item: label={} account={}", label, account);
  // The size is passed because the bytes have no terminating zero.
  const Owned<SecretValue> value(secret_value_new(reinterpret_cast<const char*>(passwordData.data()),
                                                  static_cast<gssize>(passwordData.size()), "text/plain"));
  GError* error = nullptr;
  // With a null service libsecret connects by itself. An item with the same attributes is
  // replaced, not doubled.
  if (!secret_service_store_sync(nullptr, &kSchema, attributes(label, &account).get(), SECRET_COLLECTION_DEFAULT,
                                 label.c_str(), value.get(), nullptr, &error)) {
    // failWith frees the error, so the log line takes its text from the result.
    auto failed = failWith(error, -1);
    LOG_ERROR("failed to add keychain item: label={} account={} error={}", label, account, failed.error());
    return failed;
  }
  return KeychainItem{label, account, Bytes(passwordData.begin(), passwordData.end())};
}

Result<> BaseKeychain::destroyItem(const std::string& label, const std::string& account) {
  if (label.empty()) return fail(errorDomain, -1, "label may not be empty");
  if (account.empty()) return fail(errorDomain, -1, "account may not be empty");
  LOG_DEBUG("destroying keychain item: label={} account={}", label, account);
  const auto service = openService();
  GError* error = nullptr;
  // Finding nothing to clear sets no error, so a missing item, like a missing keychain, counts as
  // deleted.
  if (service) secret_service_clear_sync(service.get(), &kSchema, attributes(label, &account).get(), nullptr, &error);
  if (error) return failWith(error, -1);
  return {};
}

}  // namespace kiv
