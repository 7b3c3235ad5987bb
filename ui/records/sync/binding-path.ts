import { VAULT_CONFIG_FOLDER } from "../../note/registry-files";

/** Says which of an account's vaults a folder belongs to. It stays on this device, and holds no secret. */
export const SYNC_BINDING_PATH = `${VAULT_CONFIG_FOLDER}/sync-binding.json`;
