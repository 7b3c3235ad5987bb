/*
 * Tests what becomes of a package after its manifest is written: its digest, the check of its
 * installed files and the proof of how its entry was built. Each group sets up one valid case and
 * derives the faulty ones by replacing a part of it, so that a finding can be traced to that part.
 * The shared values are copied and not changed, because later cases start from them again.
 */
import { describe, expect, it } from "vitest";
import { encodeText } from "../../../shared/encode-text";
import { contentRevision } from "../../../shared/json/digest";
import { EDITOR_RUNTIME_PACKAGES, verifyEditorExtensionBuildProof } from "./build-proof";
import { canonicalManifestText, digestPluginPackage } from "./package-digest";
import { validateInstalledPluginPayload } from "./payload";
import { fullManifest, nativeManifest, packageOf, validLiveManifest } from "./test-manifest";

const MIB = 1024 * 1024;

describe("digest of a package", () => {
  // The key "1" is written last, but JavaScript lists integer-like keys first. The manifest names
  // that file last, so the digest comes out right only if it follows the manifest and not the
  // order of keys.
  const contents = { "main.js": "export function activate() {}\n", "logo.svg": "<svg/>", "1": "one" };
  const fileOf = (path: keyof typeof contents) => ({ path, bytes: encodeText(contents[path]) });
  const files = [fileOf("main.js"), fileOf("logo.svg"), fileOf("1")];
  const manifest = packageOf(contents, { entry: "main.js", assets: ["logo.svg", "1"] });

  it("keeps its stored form, whatever the order of members and files", async () => {
    const digest = await digestPluginPackage(manifest, files);
    // Written out and not computed, so that a change to the prefix, the length fields, the order
    // of files or the canonical text shows here, even where two computed digests would still
    // agree.
    expect(digest).toBe("sha256:aab1c4303eb67b6c6e08755950a18eb47699e2809561e9bf57dd1057d8f0f02f");
    // Taking `id` out and putting it back at the end gives the same manifest with its members in
    // another order.
    const { id, ...rest } = manifest;
    expect(await digestPluginPackage({ ...rest, id }, files.toReversed())).toBe(digest);
    expect(canonicalManifestText(packageOf({ "main.js": "" }))).toBe(
      '{"apiVersion":"^1.0","contributes":{"views":[{"id":"panel","title":"Panel"}]},"entry":"main.js","id":"hello",' +
        '"integrity":{"main.js":"sha256:e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855"},' +
        '"name":"Hello","permissions":[],"platforms":["desktop"],"runtime":"native","version":"1.0.0"}',
    );
  });

  it("changes with every byte, and where a file ends", async () => {
    const digestOf = (bodies: Readonly<Record<string, string>>) => {
      const named = Object.entries(bodies).map(([path, text]) => ({ path, bytes: encodeText(text) }));
      // The manifest keeps the integrity of the first contents for all three. That is no obstacle,
      // because digesting doesn't compare the bytes with the integrity map, and so only the bytes
      // differ.
      return digestPluginPackage(nativeManifest({ ...manifest }), named);
    };
    // The third case moves the "e" from the end of "1" to the start of `logo.svg`. Both hold 9
    // bytes together before and after, but their lengths go from 3 and 6 to 2 and 7.
    const digests = await Promise.all([
      digestOf(contents),
      digestOf({ ...contents, "1": "two" }),
      digestOf({ ...contents, "1": "on", "logo.svg": "e<svg/>" }),
    ]);
    expect(new Set(digests).size).toBe(3);
  });

  // The first two cases have the right number of files, so they get past the count and fail by
  // name. The file of 32 MiB is neither entry, style nor code, so the limit per file passes it and
  // the limit for the whole package refuses it.
  it.each([
    ["another file in place of one", [{ path: "other.js", bytes: new Uint8Array() }, ...files.slice(1)], TypeError],
    ["a file twice", [...files.slice(1), files[1]!], TypeError],
    ["too few files", files.slice(1), TypeError],
    ["an entry over 2 MiB", [{ path: "main.js", bytes: new Uint8Array(2 * MIB + 1) }, ...files.slice(1)], RangeError],
    [
      "more than a package may hold",
      [...files.slice(0, 2), { path: "1", bytes: new Uint8Array(32 * MIB) }],
      RangeError,
    ],
  ])("refuses %s", async (_, wrong, error) => {
    await expect(digestPluginPackage(manifest, wrong)).rejects.toThrow(error);
    // The runtime is looked at before the files, so each wrong list meets the same message here.
    await expect(digestPluginPackage(validLiveManifest(), wrong)).rejects.toThrow("do not have packaged digest input");
  });
});

describe("installed files", () => {
  const manifest = packageOf({ "main.js": "a", "logo.svg": "b", "code.wasm": "c" });
  // The manifest and undeclared files get no `sha256`, since the integrity map has no digest for
  // them.
  const fileOf = (path: string, changes: object = {}) => ({
    ...{ path, kind: "file", sizeBytes: 1 },
    ...(path in manifest.integrity && { sha256: manifest.integrity[path] }),
    ...changes,
  });
  // The numbers in the table below are places in this list: 0 is the manifest, 1 the entry, 2 the
  // picture and 3 the code.
  const installed = ["manifest.json", "main.js", "logo.svg", "code.wasm"].map((path) => fileOf(path));

  it("admits exactly what the manifest names", () => {
    // The four files have one byte each. The manifest counts in the total, but is not among the
    // declared paths.
    expect(validateInstalledPluginPayload(manifest, installed)).toEqual({
      ...{ ok: true, totalBytes: 4, declaredPaths: ["main.js", "logo.svg", "code.wasm"] },
    });
  });

  // A link gives two findings, because it doesn't count as the file that it stands for. 2 MiB and
  // one byte are too much for `code.wasm` but not for `logo.svg`, as only code and styles have
  // that limit. The manifest is refused at one byte over 256 KiB.
  it.each([
    ["a link", 2, { kind: "symlink" }, ["package.symlink /payload/2", "package.missing-file /payload"]],
    ["what leads out of the folder", 2, { escapesPackageRoot: true }, ["package.escape /payload/2"]],
    ["a changed file", 1, { sha256: contentRevision("x") }, ["package.invalid-digest /payload/1/sha256"]],
    ["a digest of the manifest", 0, { sha256: contentRevision("") }, ["package.invalid-digest /payload/0/sha256"]],
    ["a large manifest", 0, { sizeBytes: 262_145 }, ["package.size-limit /payload/0"]],
    ["large code", 3, { sizeBytes: 2 * MIB + 1 }, ["package.size-limit /payload/3"]],
    ["a large picture", 2, { sizeBytes: 2 * MIB + 1 }, []],
    ["too much in all", 2, { sizeBytes: 32 * MIB }, ["package.size-limit /payload"]],
    ["a size that is none", 2, { sizeBytes: -1 }, ["package.invalid-payload /payload/2/sizeBytes"]],
  ])("finds %s", (_, index, changes, findings) => {
    const payload = installed.map((entry, at) => (at === index ? { ...entry, ...changes } : entry));
    const result = validateInstalledPluginPayload(manifest, payload);
    expect(result.ok ? [] : result.issues.map(({ code, path }) => `${code} ${path}`)).toEqual(findings);
  });

  it("finds what is too much, and stops at endless folders", () => {
    const findingsOf = (payload: unknown) => {
      const result = validateInstalledPluginPayload(manifest, payload);
      return result.ok ? [] : result.issues.map(({ message }) => message);
    };
    expect(findingsOf([...installed, fileOf("main.js"), fileOf("notes.txt"), null])).toEqual([
      'Duplicate payload file "main.js".',
      'Undeclared payload file "notes.txt".',
      "Invalid canonical payload path.",
    ]);
    // One message for 1001 faulty entries shows that the count is checked first and ends the
    // check.
    expect(findingsOf(Array(1001).fill(null))).toEqual(["Payload may contain at most 1000 files."]);
  });
});

describe("build proof", () => {
  const manifest = fullManifest();
  const imported = (path: string, external: boolean) => ({ path, kind: "import-statement", external });
  const input = { path: "src/main.ts", bytes: 10, imports: [imported("@codemirror/view", true)] };
  const output = { path: "main.js", bytes: 5000, entryPoint: "src/main.ts", imports: [] };
  // The digest must be the one that the manifest gives for its entry; the case of an older entry
  // changes nothing else.
  const proof = {
    ...{ version: 1, builder: "esbuild", entry: "main.js", entryDigest: contentRevision("") },
    ...{ externalPackages: EDITOR_RUNTIME_PACKAGES, inputs: [input], outputs: [output] },
  };
  // Changes replace whole members of the proof, so a case that alters one output passes the full
  // list. Only the first issue is compared, without its prefix.
  const verify = (changes: object, options?: { entryBytes: number }, of: unknown = manifest) => {
    const result = verifyEditorExtensionBuildProof(of, encodeText(JSON.stringify({ ...proof, ...changes })), options);
    return result.ok ? "ok" : result.issues[0].code.replace("editor-extension.", "");
  };

  it("admits an entry without an editor of its own", () => {
    expect(verify({}, { entryBytes: 5000 })).toBe("ok");
  });

  // Reversed externals are refused, so their order counts. The same package gives two codes: "yjs"
  // bundled into an input is `runtime-bundled`, while "yjs" left as an external import of the
  // output is `runtime-import`.
  it.each([
    ["an older entry", { entryDigest: contentRevision("old") }, "proof-mismatch"],
    ["a further member", { note: 1 }, "proof-mismatch"],
    ["other externals", { externalPackages: EDITOR_RUNTIME_PACKAGES.toReversed() }, "proof-mismatch"],
    ["two outputs", { outputs: [output, output] }, "proof-mismatch"],
    ["an unknown beginning", { outputs: [{ ...output, entryPoint: "other.ts" }] }, "proof-mismatch"],
    [
      "a malformed import",
      { inputs: [{ ...input, imports: [{ path: "a", kind: "magic", external: true }] }] },
      "proof-invalid",
    ],
    [
      "an own editor",
      { inputs: [{ ...input, path: "../node_modules/@codemirror/state/dist/index.js" }] },
      "runtime-bundled",
    ],
    ["an own shared text", { inputs: [{ ...input, imports: [imported("yjs", false)] }] }, "runtime-bundled"],
    [
      "what is found only when it runs",
      { outputs: [{ ...output, imports: [imported("yjs", true)] }] },
      "runtime-import",
    ],
  ])("refuses %s", (_, changes, code) => {
    expect(verify(changes)).toBe(code);
  });

  it("asks for the size of the real entry, for bytes and for a manifest that needs a proof", () => {
    // The output in the proof has 5000 bytes, so one byte more can't be the same file.
    expect(verify({}, { entryBytes: 5001 })).toBe("proof-mismatch");
    expect(verify({}, undefined, nativeManifest())).toBe("proof-missing");
    const codeOf = (bytes: Uint8Array) => {
      const result = verifyEditorExtensionBuildProof(manifest, bytes);
      return result.ok ? "ok" : result.issues[0].code;
    };
    // The long array isn't JSON either, yet it gives the same code as the empty one: the size is
    // checked before anything is parsed. Only "{" gets as far as the parser.
    expect([new Uint8Array(), new Uint8Array(262_145), encodeText("{")].map(codeOf)).toEqual([
      "editor-extension.proof-missing",
      "editor-extension.proof-missing",
      "editor-extension.proof-invalid",
    ]);
  });
});
