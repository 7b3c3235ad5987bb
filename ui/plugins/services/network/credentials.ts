/*
 * Puts a declared credential into the headers of a request and sends it while the secret is lent.
 * A request without a credential goes straight to the sender. Otherwise the permission, the secret
 * storage and, for basic login, the username are checked before the secret is asked for. The
 * decoded secret is checked too, so a bad value ends the request before anything is sent.
 */
import { toBase64 } from "../../../../shared/base64";
import type { PluginPermission } from "../../../records/plugin-api/constants";
import { PLUGIN_LIMITS } from "../../../records/plugin-api/limits";
import type { StorageSession } from "../../contracts/sessions";
import { PluginNetworkError } from "./network-error";
import { CONTROL_CHARACTER, type ValidatedNetworkRequest } from "./request-rules";

/** Lends the bytes of a secret for as long as the work takes. Null when the secret isn't set. */
export type WithSecret = <T>(key: string, work: (secret: Uint8Array) => Promise<T>) => Promise<T | null>;

export interface CredentialSource {
  readonly plugin: { readonly permissions: readonly PluginPermission[] };
  readonly settings: Pick<StorageSession["settings"], "get">;
  readonly withSecret: WithSecret | null;
}

type Headers = Readonly<Record<string, string>>;

/** Sends a request with its secret in place. Nobody but the one who sends it sees the headers. */
export async function applyNetworkCredential<T extends object>(
  { plugin, settings, withSecret }: CredentialSource,
  { credential, headers }: Pick<ValidatedNetworkRequest, "credential" | "headers">,
  signal: AbortSignal,
  send: (headers: Headers) => Promise<T>,
): Promise<T> {
  signal.throwIfAborted();
  if (credential.type === "none") return send(headers);
  if (!plugin.permissions.includes("secrets.use")) {
    const message = "This credential requires secrets.use permission.";
    throw new PluginNetworkError("permission-denied", "secret-permission-denied", message);
  }
  if (!withSecret) {
    const message = "Plugin credential storage is unavailable.";
    throw new PluginNetworkError("workspace-unavailable", "secret-service-unavailable", message);
  }
  // The username comes from a plain setting and is settled first, so an invalid one fails without
  // the secret being lent.
  const username = credential.type === "basic" ? checkUsername(await settings.get(credential.usernameSetting)) : "";
  const answer = await withSecret(credential.secret, (bytes) => {
    // Reading the setting and fetching the secret both take time, so the signal is asked again
    // before the secret is decoded.
    signal.throwIfAborted();
    const secret = readSecret(bytes);
    switch (credential.type) {
      case "basic": {
        // Username "user" and secret "pw" are joined to "user:pw", which gives "dXNlcjpwdw==".
        // Encoding to UTF-8 first lets characters beyond Latin-1 through.
        const login = toBase64(new TextEncoder().encode(`${username}:${secret}`));
        return send(Object.freeze({ ...headers, Authorization: `Basic ${login}` }));
      }
      case "bearer":
        return send(Object.freeze({ ...headers, Authorization: `Bearer ${secret}` }));
      case "header":
        return send(Object.freeze({ ...headers, [credential.name]: secret }));
    }
  });
  // Answers are objects and therefore truthy, so only the null of an unset secret gets past this
  // line.
  if (answer) return answer;
  const message = "The declared plugin credential is not configured.";
  throw new PluginNetworkError("permission-denied", "credential-unavailable", message);
}

function checkUsername(value: unknown): string {
  // Basic login splits at the first colon, so a colon in the username would move part of it into
  // the password.
  const isName = typeof value === "string" && value !== "" && !value.includes(":") && !CONTROL_CHARACTER.test(value);
  if (isName && new TextEncoder().encode(value).length <= PLUGIN_LIMITS.networkHeaderBytes) return value;
  throw refusal("invalid-username-setting", "The declared username setting is invalid.");
}

function readSecret(bytes: Uint8Array): string {
  if (bytes.length > PLUGIN_LIMITS.networkHeaderBytes) {
    const message = "The declared credential exceeds the plugin network header limit.";
    throw new PluginNetworkError("size-limit", "credential-header-limit", message);
  }
  let secret: string;
  try {
    // With fatal set, malformed bytes throw and aren't replaced by substitute characters. With
    // ignoreBOM set, a leading byte order mark stays in the text, where the trim comparison below
    // notices and refuses it.
    secret = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true }).decode(bytes);
  } catch {
    throw refusal("invalid-secret-encoding", "The declared credential must be valid UTF-8.");
  }
  // Surrounding white space is refused and not cut off, so what is sent is exactly what was
  // stored.
  if (secret !== "" && secret.trim() === secret && !CONTROL_CHARACTER.test(secret)) return secret;
  throw refusal("invalid-secret-value", "The declared credential is not valid for this adapter.");
}

function refusal(reason: string, message: string): PluginNetworkError {
  return new PluginNetworkError("invalid-input", reason, message);
}
