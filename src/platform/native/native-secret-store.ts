/** API keys in the phone's secure storage. Its own keys can become invalid, and what they sealed is lost then. */
import type { SecretStore } from "../platform-adapter.ts";
import { connectedDevice } from "./connected-device.ts";
import type { SecureStorage } from "./device.ts";

export class NativeSecretStore implements SecretStore {
  readonly #storage: SecureStorage;

  constructor(storage: SecureStorage = connectedDevice().secureStorage) {
    this.#storage = storage;
  }

  async get(name: string): Promise<string | undefined> {
    const read = () => this.#storage.get(name);
    try {
      // A keystore that is only busy answers the second time; the author may have no other copy of his key.
      return (await read().catch(read)) ?? undefined;
    } catch {
      console.warn(`[secrets] 读取 ${name} 失败（Keystore 密钥可能已失效），按未存储处理`);
      await this.#storage.remove(name).catch(() => {});
      return undefined;
    }
  }

  set(name: string, value: string): Promise<void> {
    return this.#storage.set(name, value);
  }

  delete(name: string): Promise<void> {
    return this.#storage.remove(name);
  }
}
