// Every limit, delay and name of the account that is this device's own business.

const SECOND = 1000;

/** A call that takes longer has failed: its few bytes need no longer. */
export const CALL_TIMEOUT_MS = 30 * SECOND;

/** Far more than the answer to any call takes. */
export const MAX_CALL_ANSWER_BYTES = 64 * 1024 * 1024;

/** A video may take long over a slow line. One that hangs must not keep others from their turn for ever. */
export const TRANSFER_TIMEOUT_MS = 60 * 60 * SECOND;

/** A session this close to its end is renewed before it is used. */
export const REFRESH_MARGIN_MS = 60 * SECOND;

/** The entry of the secret store that holds the session, followed by the address of its server. */
export const SESSION_ENTRY = "account-session:";
export const SESSION_LOCK = "quimbel:account-session";
export const REFRESH_LOCK = "quimbel:account-refresh";

/** The entry that holds a vault's key, followed by the vault's id. */
export const VAULT_KEY_ENTRY = "vault-key:";

/** Twice without an answer, and the line is taken for dead. */
export const HEARTBEAT_MS = 30 * SECOND;
export const MISSED_ANSWERS = 2;

export const FIRST_RECONNECT_MS = SECOND;
export const LONGEST_RECONNECT_MS = 30 * SECOND;
/** The system may say that there is no network where there is one. */
export const OFFLINE_RETRY_MS = 30 * SECOND;
/** Lines that drop sooner than this are tried again ever more slowly. */
export const STABLE_CONNECTION_MS = 60 * SECOND;
export const LONGEST_SEND_QUEUE = 100;
