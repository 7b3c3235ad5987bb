/*
 * Decides from a manifest and the bytes of a build report whether a native entry may be accepted,
 * without running it. The checks go from the outside in: the manifest, the size and syntax of the
 * proof, its header, each input, and at last the single output, which must name one of the inputs
 * as its beginning. Each step relies on what the earlier ones established. A success returns a
 * frozen proof, put together anew from checked values; a refusal returns a single frozen issue.
 */
import { utf8Length } from "../../../shared/fs/paths";
import { isPlainObject, type PlainObject } from "../../../shared/json/values";
import { deepFreeze } from "../../note/properties/plain-data";
import { type ContractIssue, contractIssue, isBoundedList } from "./issues";
import { parseJsonBytes } from "./json-bytes";
import { PLUGIN_LIMITS } from "./limits";
import { type PackagedManifest, validatePluginManifestV2 } from "./manifest";

/** What the editor hands to each extension. A second copy of any of them would not understand the editor's own. */
export const EDITOR_RUNTIME_PACKAGES = Object.freeze([
  "@codemirror/language",
  "@codemirror/state",
  "@codemirror/view",
  "yjs",
] as const);

/**
 * Both constants serve as literal types in the proof and as the values it must match, so changing
 * one refuses every proof written with the old value.
 */
export const BUILD_PROOF_VERSION = 1;
export const BUILD_PROOF_BUILDER = "esbuild";

/** An import as the builder's own report tells it. */
export interface BuildImportRecord {
  readonly path: string;
  readonly kind: string;
  /** Whether it was left to be found at run time. */
  readonly external: boolean;
}

/** How the entry of a package with editor extensions was built: the builder's report, rearranged. */
export interface EditorExtensionBuildProof {
  readonly version: typeof BUILD_PROOF_VERSION;
  readonly builder: typeof BUILD_PROOF_BUILDER;
  readonly entry: string;
  /**
   * Must equal the manifest's integrity record for the entry. The two are only compared here; no
   * file is hashed.
   */
  readonly entryDigest: string;
  /**
   * Must list EDITOR_RUNTIME_PACKAGES in the same order.
   */
  readonly externalPackages: readonly string[];
  readonly inputs: readonly BuildInput[];
  readonly outputs: readonly [BuildOutput];
}

export interface BuildInput {
  readonly path: string;
  readonly bytes: number;
  readonly imports: readonly BuildImportRecord[];
}

export interface BuildOutput extends BuildInput {
  /** The input with which the entry begins. */
  readonly entryPoint: string;
}

export type BuildProofResult =
  | { readonly ok: true; readonly proof: EditorExtensionBuildProof }
  | { readonly ok: false; readonly issues: readonly [ContractIssue] };

/**
 * Typed as unknown so that includes takes a kind that nothing has checked yet.
 */
const IMPORT_KINDS: readonly unknown[] = [
  ...["entry-point", "import-statement", "require-call", "dynamic-import", "require-resolve"],
  ...["import-rule", "composes-from", "url-token", "file-loader"],
];

/** Everything that comes with a copy of the editor or of its shared text. */
const EDITOR_RUNTIME =
  /^(?:.*\/)?node_modules\/(?:@codemirror|codemirror|yjs|y-codemirror\.next)\/|^(?:@codemirror\/|(?:codemirror|yjs|y-codemirror\.next)(?:\/|$))/;

/**
 * Checks, before anything is loaded, that the entry of a package carries no editor of its own and loads nothing else.
 * The first failure decides.
 */
export function verifyEditorExtensionBuildProof(
  manifestValue: unknown,
  bytes: unknown,
  { entryBytes }: { readonly entryBytes?: number } = {},
): BuildProofResult {
  const checked = validatePluginManifestV2(manifestValue);
  const manifest = checked.ok ? checked.manifest : null;
  // A refused manifest is null here and falls out at the first comparison, so the manifest can be
  // used freely below.
  if (manifest?.runtime !== "native" || !manifest.editorExtensionBuild || !manifest.contributes.editorExtensions) {
    return refused(
      "proof-missing",
      "A valid native editor-extension manifest and build-proof declaration are required.",
    );
  }
  const { editorExtensionBuildProofBytes: maxBytes } = PLUGIN_LIMITS;
  // The size is tested before parsing, so an oversized proof is never decoded. Empty and oversized
  // bytes count as missing, not as invalid.
  if (!(bytes instanceof Uint8Array) || bytes.length === 0 || bytes.length > maxBytes) {
    return refused("proof-missing", "The bounded editor-extension build proof is missing.");
  }
  const proof = parseJsonBytes(bytes);
  // No JSON text yields undefined, so it can stand for unreadable bytes. A proof that is just null
  // passes this line and fails as a mismatch.
  if (proof === undefined) return refused("proof-invalid", "The editor-extension build proof is not valid UTF-8 JSON.");
  if (!isProofOf(manifest, proof)) {
    const message = "The editor-extension proof does not match the supported builder contract and native entry digest.";
    return refused("proof-mismatch", message);
  }

  const inputs: BuildInput[] = [];
  for (const input of proof.inputs) {
    // The path must be known to use "/" before the next test, as EDITOR_RUNTIME doesn't recognize
    // folders separated by a backslash.
    if (!isRecord(input, ["path", "bytes", "imports"]) || !isInputPath(input["path"]) || !isSize(input["bytes"])) {
      return refused("proof-invalid", "The editor-extension build proof contains an invalid source input.");
    }
    if (EDITOR_RUNTIME.test(input["path"])) {
      return refused("runtime-bundled", "The native entry includes a source input of the CodeMirror or Yjs runtime.");
    }
    const imports = parseBuildImportRecords(input["imports"]);
    if (!imports) return refused("proof-invalid", "The editor-extension build proof contains invalid import metadata.");
    // An import of "yjs" is fine while it is marked external; the same import with external false
    // means that the builder resolved it into the entry. "yjs-extra" doesn't match, because a
    // slash or the end must follow the name.
    if (imports.some(({ path, external }) => !external && EDITOR_RUNTIME.test(path))) {
      return refused("runtime-bundled", "A source import of the CodeMirror or Yjs runtime was not left external.");
    }
    inputs.push({ path: input["path"], bytes: input["bytes"], imports });
  }

  const [output] = proof.outputs;
  // An output object with an extra member or malformed imports leaves null here, which makes
  // isEntry false and ends as a mismatch.
  const imports = isRecord(output, ["path", "bytes", "entryPoint", "imports"])
    ? parseBuildImportRecords(output["imports"])
    : null;
  const { path, bytes: size, entryPoint } = output as PlainObject;
  // As a constant, this condition also narrows the types of imports and size below. The entry
  // point must be among the inputs accepted above. The size is compared with the real one only if
  // the caller gave entryBytes.
  const isEntry =
    imports &&
    path === manifest.entry &&
    inputs.some((input) => input.path === entryPoint) &&
    isSize(size) &&
    (entryBytes === undefined || size === entryBytes);
  if (!isEntry)
    return refused("proof-mismatch", "The editor-extension output metadata does not match the packaged native entry.");
  // Stricter than for inputs: even an import marked external is refused in the finished entry.
  if (imports.length > 0) {
    return refused("runtime-import", "The native editor-extension entry contains a runtime import.");
  }
  // Entry and digest come from the manifest, which isProofOf found equal to the proof's. That also
  // makes sure that the digest exists.
  return deepFreeze({
    ok: true,
    proof: {
      version: BUILD_PROOF_VERSION,
      builder: BUILD_PROOF_BUILDER,
      entry: manifest.entry,
      entryDigest: manifest.integrity[manifest.entry]!,
      externalPackages: [...EDITOR_RUNTIME_PACKAGES],
      inputs,
      outputs: [{ path: manifest.entry, bytes: size, entryPoint: entryPoint as string, imports }],
    },
  });
}

type ProofProblem = "proof-missing" | "proof-invalid" | "proof-mismatch" | "runtime-bundled" | "runtime-import";

/**
 * The problem becomes the end of the code, as in "editor-extension.proof-missing"; the path is the
 * root for all of them.
 */
function refused(problem: ProofProblem, message: string): BuildProofResult {
  return deepFreeze({ ok: false, issues: [contractIssue(`editor-extension.${problem}`, "/", message)] });
}

function isProofOf(
  manifest: PackagedManifest,
  proof: unknown,
): proof is { readonly inputs: readonly unknown[]; readonly outputs: readonly [unknown] } {
  // Checks the header and the lengths of both lists, not their items, which therefore stay
  // unknown. A manifest without a digest for its entry fails, since parsed JSON can't hold
  // undefined. Comparing as JSON text makes the order of the packages count.
  return (
    isRecord(proof, ["version", "builder", "entry", "entryDigest", "externalPackages", "inputs", "outputs"]) &&
    proof["version"] === BUILD_PROOF_VERSION &&
    proof["builder"] === BUILD_PROOF_BUILDER &&
    proof["entry"] === manifest.entry &&
    proof["entryDigest"] === manifest.integrity[manifest.entry] &&
    JSON.stringify(proof["externalPackages"]) === JSON.stringify(EDITOR_RUNTIME_PACKAGES) &&
    isBoundedList(proof["inputs"], PLUGIN_LIMITS.editorExtensionBuildInputs) &&
    isBoundedList(proof["outputs"], 1)
  );
}

/** The imports of an input or output, or null when one of them is malformed. */
export function parseBuildImportRecords(value: unknown): readonly BuildImportRecord[] | null {
  // An empty list is valid and comes back as an empty list, so callers can take null alone as
  // failure.
  if (!Array.isArray(value) || value.length > PLUGIN_LIMITS.editorExtensionBuildInputs) return null;
  const isImport = (item: unknown): item is PlainObject & BuildImportRecord =>
    isRecord(item, ["path", "kind", "external"]) &&
    typeof item["path"] === "string" &&
    item["path"] !== "" &&
    item["path"].length <= PLUGIN_LIMITS.pathBytes &&
    IMPORT_KINDS.includes(item["kind"]) &&
    typeof item["external"] === "boolean";
  if (!value.every(isImport)) return null;
  // Copies the three members, so freezing doesn't touch the parsed proof.
  return deepFreeze(value.map(({ path, kind, external }) => ({ path, kind, external })));
}

/** Whether a value is an object with exactly these members. */
function isRecord(value: unknown, members: readonly string[]): value is PlainObject {
  // The equal count rules out extra members: with path, bytes, imports and one more there are four
  // keys against three, and the answer is false. The names in the list must be distinct for this
  // to hold.
  return (
    isPlainObject(value) &&
    Object.keys(value).length === members.length &&
    members.every((name) => Object.hasOwn(value, name))
  );
}

/** The builder separates folders by "/" on every system. */
function isInputPath(value: unknown): value is string {
  // Refuses an empty path, backslashes and control characters. The limit counts UTF-8 bytes, not
  // characters.
  return (
    typeof value === "string" &&
    /^[^\\\u0000-\u001f\u007f]+$/.test(value) &&
    utf8Length(value) <= PLUGIN_LIMITS.pathBytes
  );
}

function isSize(value: unknown): value is number {
  // Zero passes, as a source may be empty. The first test doesn't narrow the type, hence the
  // conversion, which changes nothing at that point.
  return Number.isSafeInteger(value) && Number(value) >= 0;
}
