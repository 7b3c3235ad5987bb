import { utf8Length } from "../../../shared/fs/paths";
import { PLUGIN_LIMITS } from "../../../ui/records/plugin-api/limits";
import type { LiveManifest } from "../../../ui/records/plugin-api/manifest";

const REDACTED = "[redacted]";
const PATH_REDACTED = "[path redacted]";

/** Only within quotes: elsewhere, code has slashes and colons of its own. */
const PATH = /(["'`])(?:file:\/\/|\/(?:Users|home|var|etc)\/|[A-Za-z]:(?:\\\\|\/(?!\/)))[^"'`\n]*\1/g;
const HTML = /\b(?:innerHTML|outerHTML|insertAdjacentHTML|document\.write)\b|<\/?(?:script|iframe|object|embed)\b/i;
const LABEL = "(?:api[-_ ]?key|password|passwd|secret|token|credential|authorization)";
const CREDENTIAL = new RegExp(`(${LABEL}["']?\\s*[:=]\\s*)(["'\`])([^"'\`\\s]{8,})\\2`, "gi");
const BEARER = /\b(bearer\s+)[\w.~+/=-]{16,}/gi;
const CREDENTIAL_KEY = new RegExp(LABEL, "i");

const SECRET_MEMBERS = new Set(["key", "title", "description", "type", "storage", "required", "sensitiveName"]);

/** What no code that the assistant writes may hold. The names of secrets that the manifest declares are none. */
export function checkLiveCustomizationSource(
  javascript: unknown,
  css: unknown,
  declared: readonly string[] = [],
): void {
  if (typeof javascript !== "string" || typeof css !== "string") {
    throw new Error("Live customization JavaScript and CSS must be strings.");
  }
  const { liveJavaScriptBytes, liveCssBytes } = PLUGIN_LIMITS;
  if (isLonger(javascript, liveJavaScriptBytes)) {
    throw new Error("Live customization JavaScript exceeds its byte limit.");
  }
  if (isLonger(css, liveCssBytes)) throw new Error("Live customization CSS exceeds its byte limit.");
  const either = (test: (text: string) => boolean) => test(javascript) || test(css);
  // Written back as it was shown, it would no longer be what it was.
  if (either((text) => text.includes(REDACTED) || text.includes(PATH_REDACTED))) {
    throw new Error("Live customization source cannot contain text that was redacted.");
  }
  if (either((text) => text.search(PATH) >= 0)) {
    throw new Error("Live customization source cannot contain filesystem paths.");
  }
  if (either((text) => HTML.test(text))) {
    throw new Error("Live customization source cannot publish arbitrary HTML.");
  }
  const isCredential = ([, , , value = ""]: readonly string[]) => !declared.includes(value);
  if (either((text) => [...text.matchAll(CREDENTIAL)].some(isCredential) || text.search(BEARER) >= 0)) {
    throw new Error("Live customization source cannot contain plaintext credentials.");
  }
}

/** A text has at least as many bytes as units, so that most long ones need no count. */
function isLonger(text: string, maxBytes: number): boolean {
  return text.length > maxBytes || utf8Length(text) > maxBytes;
}

/** The names by which a plug-in's code speaks of the secrets that it never sees. */
export function secretNamesOf({ contributes }: Pick<LiveManifest, "contributes">): readonly string[] {
  const fields = (contributes.settings?.sections ?? []).flatMap((section) => section.fields);
  return fields.flatMap(({ type, key }) => (type === "secret" ? [key] : []));
}

/** Secrets are named here, and given by the person alone. */
export function checkSecretDeclarations({ contributes }: Pick<LiveManifest, "contributes">): void {
  for (const field of (contributes.settings?.sections ?? []).flatMap(({ fields }) => fields)) {
    if (field.type === "secret") {
      if (Object.keys(field).every((name) => SECRET_MEMBERS.has(name))) continue;
      throw new Error("Secret declarations may contain names and metadata only.");
    }
    if (CREDENTIAL_KEY.test(field.key) && "default" in field) {
      throw new Error("Credential-like settings cannot contain plaintext defaults.");
    }
  }
}

/** Code as the model may read it. All but quoted secrets and paths stays as it is, so that it can be worked on. */
export function redactLiveSource(source: string, declared: readonly string[] = []): string {
  return source
    .replace(PATH, `$1${PATH_REDACTED}$1`)
    .replace(CREDENTIAL, (found: string, label: string, quote: string, value: string) =>
      declared.includes(value) ? found : label + quote + REDACTED + quote,
    )
    .replace(BEARER, `$1${REDACTED}`);
}

const MESSAGE_CHARACTERS = 1_024;

/** A message that may have come from anywhere, as the model may read it. */
export function redactAssistantContext(message: unknown): string {
  return String(message ?? "")
    .normalize("NFC")
    .replace(/[\u0000-\u001f\u007f-\u009f]/g, " ")
    .replace(/(?:file:\/\/|\/(?:Users|home|var|etc)\/|[A-Za-z]:[\\/])\S*/g, PATH_REDACTED)
    .replace(/\b(bearer\s+)[\w.~+/=-]+/gi, `$1${REDACTED}`)
    .replace(new RegExp(`(${LABEL}\\s*[:=]\\s*)(?:"[^"]*"|'[^']*'|[^\\s,;]+)`, "gi"), `$1${REDACTED}`)
    .slice(0, MESSAGE_CHARACTERS);
}
