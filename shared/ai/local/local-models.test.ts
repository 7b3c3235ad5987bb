/*
 * Runs the built-in catalogue and small hand-made records through the local model code: validating
 * a manifest, fitting models to a device, stepping an installation and choosing an integrity
 * check. Small helpers replace one part of something valid, so that an expected error comes from
 * that part alone. Installation cases feed a list of actions through applyAction one at a time,
 * carrying the returned record forward and collecting the effects. The tables state expected
 * results literally, so a changed message or figure has to be changed here too.
 */
import { describe, expect, it } from "vitest";
import { CATALOGUE_MANIFEST } from "./catalogue-manifest";
import { canInstall, explainFit, labelModels, selectEffectiveContext } from "./device-fit";
import { applyAction, createRecord, type InstallAction, type InstallRecord } from "./install-state-machine";
import { decideIntegrityCheck } from "./integrity-policy";
import { assertValidManifest, validateManifest } from "./manifest";

/**
 * The cast promises that the catalogue begins with two models. Nothing checks that at run time,
 * and the fit cases rely on the smaller one coming first.
 */
const [compact, standard] = CATALOGUE_MANIFEST.models as [
  (typeof CATALOGUE_MANIFEST.models)[0],
  (typeof CATALOGUE_MANIFEST.models)[0],
];

describe("a catalogue", () => {
  /** The errors of the built-in one with something else in the first model. */
  const errorsWith = (change: object) => {
    // The list is cut to one model, so error paths begin with models[0]. The spread is shallow: a
    // change to memory or files replaces the whole value, which is why the cases spread the old
    // one in again.
    const result = validateManifest({ ...CATALOGUE_MANIFEST, models: [{ ...compact, ...change }] });
    return result.ok ? [] : result.errors;
  };
  const withFile = (change: object) => errorsWith({ files: [{ ...compact.files[0], ...change }] });
  const withUrl = (url: string) => withFile({ sources: [{ url }] });
  const path = `resolve/${"a".repeat(40)}/x.gguf`;
  const url = "models[0].files[0].sources[0].url: ";

  // Each case wraps its call in a function, so the validation runs inside its own test and not
  // while the table is built. The whole list of errors is compared, in order, which also proves
  // that no other rule fires. The last URL breaks two rules at once, the scheme and the commit,
  // and both are reported.
  it.each<[string, () => readonly string[], string[]]>([
    ["an odd id", () => errorsWith({ id: "A b" }), ["models[0].id: must be a lowercase slug"]],
    ["no memory figures", () => errorsWith({ memory: null }), ["models[0].memory: must be an object"]],
    [
      "a flat layout without its figure",
      () => errorsWith({ memory: { ...compact.memory, kvLayout: "flat" } }),
      ["models[0].memory.kvFlatBytes: required for a flat layout (a measured value)"],
    ],
    ["no fixed cost", () => errorsWith({ memory: { ...compact.memory, fixedContextBytes: 0 } }), []],
    [
      "a digest in capitals",
      () => withFile({ sha256: "A".repeat(64) }),
      ["models[0].files[0].sha256: must be 64 lowercase hex characters"],
    ],
    [
      "a name with a folder",
      () => withFile({ name: "a/b.gguf" }),
      ["models[0].files[0].name: must be a plain .gguf file name"],
    ],
    ["a host below an allowed one", () => withUrl(`https://cdn.huggingface.co/${path}`), []],
    [
      "a host that only ends like it",
      () => withUrl(`https://nothuggingface.co/${path}`),
      [`${url}host is not allowed`],
    ],
    [
      "a query",
      () => withUrl(`https://hf.co/${path}?download=true`),
      [`${url}must not carry credentials, a query or a fragment`],
    ],
    [
      "a branch for a commit",
      () => withUrl("http://hf.co/resolve/main/x.gguf"),
      [`${url}must use https`, `${url}must be a resolve/<40-hex commit>/<file> URL`],
    ],
  ])("with %s", (_, errors, expected) => {
    expect(errors()).toEqual(expected);
  });

  it("names each model once, and isn't read in another form", () => {
    // The model is valid by itself, so the repeated id is the one thing left to complain about.
    expect(validateManifest({ ...CATALOGUE_MANIFEST, models: [compact, compact] })).toEqual({
      ok: false,
      errors: ["models: ids must be unique"],
    });
    // Version and models are absent as well, but a wrong schema ends the validation before they
    // are looked at, so one message is expected.
    expect(() => assertValidManifest({ schema: 2 })).toThrow("Invalid local model manifest: schema: expected 1, got 2");
  });
});

describe("how a model fits a device", () => {
  const GB = 1024 ** 3;
  // The default moves with memory: at 8 GB it is the small model although the large one fits, at
  // 16 GB the large one takes over, and at 4 GB neither can be installed.
  it.each([
    [4, "no-fit", "no-fit"],
    [8, "default", "fits"],
    [16, "fits", "default"],
  ])("%i GB with an accelerator", (memory, small, large) => {
    const device = { totalMemoryBytes: memory * GB, accelerators: ["metal"] };
    const labels = labelModels(CATALOGUE_MANIFEST.models, device);
    expect([labels.get(compact.id), labels.get(standard.id)]).toEqual([small, large]);
    // The figures shown as an explanation must agree with the label: needed bytes are within the
    // budget exactly when the model can be installed.
    for (const model of [compact, standard]) {
      const { neededBytes, budgetBytes } = explainFit(model, device);
      expect(neededBytes <= budgetBytes).toBe(canInstall(labels.get(model.id)!));
    }
  });

  it("is slow without one", () => {
    // With 64 GB memory can't be the obstacle, so the label comes from the empty list of
    // accelerators.
    const labels = labelModels([compact], { totalMemoryBytes: 64 * GB, accelerators: [] });
    expect([...labels.values()]).toEqual(["slow"]);
  });

  it("gives whole steps up to the model's own limit, or nothing", () => {
    expect(selectEffectiveContext(compact, 100 * GB, 1)).toBe(32_768);
    // Weights and flat figure take 1 GB each. With 8 GB the limit of 5000 tokens is rounded down
    // to 4096; with 2 GB the two figures use up everything and the answer is 0.
    const flat = { maxContextTokens: 5000, memory: { weightsBytes: GB, kvLayout: "flat", kvFlatBytes: GB } } as const;
    expect([selectEffectiveContext(flat, 8 * GB, 1), selectEffectiveContext(flat, 2 * GB, 1)]).toEqual([4096, 0]);
  });
});

describe("an installation", () => {
  // Takes actions whole or by their type alone, and returns the last record together with the
  // effects of all steps in order.
  const run = (start: InstallRecord, ...actions: (InstallAction | InstallAction["type"])[]) => {
    let record = start;
    const effects: string[] = [];
    for (const action of actions) {
      const step = applyAction(record, typeof action === "string" ? ({ type: action } as InstallAction) : action);
      // A refused step throws, so a case can't go on unnoticed from a state it didn't reach.
      if (!step.ok) throw new Error(`${step.state} refuses ${step.refused}`);
      record = step.record;
      effects.push(...step.effects);
    }
    return { ...record, effects };
  };
  const fresh = createRecord("m", "new");
  const installed = { ...fresh, state: "installed", installedSha256: "new" } as const;
  // The files on disk are "old" while the record aims at "new", so a case can tell which of the
  // two digests survives.
  const outdated = { ...fresh, state: "update-available", installedSha256: "old" } as const;

  it("downloads, verifies and registers", () => {
    // The second report is lower than the first, and the count must stay at 7 and not fall back to
    // 5.
    const progress = [
      { type: "progress", bytes: 7 },
      { type: "progress", bytes: 5 },
    ] as const;
    expect(run(fresh, "install", "start", ...progress)).toMatchObject({ state: "downloading", bytesDownloaded: 7 });
    // The download is started twice, by start and by resume, but the partial file is deleted once,
    // before the first start. Arrays are compared in full, so an extra effect would fail the case.
    expect(run(fresh, "install", "start", "pause", "resume", "downloaded", "verified")).toMatchObject({
      state: "installed",
      installedSha256: "new",
      effects: ["delete-part", "start-download", "start-download", "hash-file", "register-install"],
    });
    expect(() => run(fresh, "verify")).toThrow("not-installed refuses verify");
  });

  it.each<[string, InstallRecord, InstallAction["type"][], Partial<InstallRecord>]>([
    ["a check that is cancelled", installed, ["verify", "cancel"], { state: "installed", installedSha256: "new" }],
    ["a check that can't read", installed, ["verify", "error"], { state: "installed", installedSha256: "new" }],
    [
      "a check of an older release",
      outdated,
      ["verify", "cancel"],
      { state: "update-available", installedSha256: "old" },
    ],
    [
      "a check that finds damage",
      installed,
      ["verify", "verification-failed"],
      { state: "failed", installedSha256: null },
    ],
    [
      "an update that fails",
      outdated,
      ["update", "start", "error"],
      { state: "update-available", installedSha256: "old" },
    ],
    [
      "an update that is damaged",
      outdated,
      ["update", "start", "downloaded", "verification-failed"],
      { state: "update-available", installedSha256: "old", errorCode: "hash-mismatch" },
    ],
    ["a download that is cancelled", fresh, ["install", "start", "cancel"], { state: "not-installed" }],
  ])("after %s is what its files are", (_, record, actions, expected) => {
    // Whichever way a check or an update ends, verifyOrigin must be cleared; left behind, it would
    // describe a check that is no longer running.
    expect(run(record, ...actions)).toMatchObject({ ...expected, verifyOrigin: null });
  });
});

// The last row passes, and the three before it each change one value of it: version, size or time.
// The first row is both missing and on demand, which shows that a missing file is decided first.
it.each([
  [null, "1", true, "file-missing"],
  [{ sizeBytes: 5, mtimeMs: 1.5 }, "1", true, "on-demand"],
  [{ sizeBytes: 5, mtimeMs: 1.5 }, "2", false, "app-updated"],
  [{ sizeBytes: 6, mtimeMs: 1.5 }, "1", false, "size-mismatch"],
  [{ sizeBytes: 5, mtimeMs: 1.25 }, "1", false, "mtime-mismatch"],
  [{ sizeBytes: 5, mtimeMs: 1.5 }, "1", false, "cheap-check-passed"],
])("decides on a file of %j in version %s", (stat, appVersion, onDemand, reason) => {
  const record = { sha256: "", sizeBytes: 5, mtimeMs: 1.5, verifiedByAppVersion: "1" };
  expect(decideIntegrityCheck({ record, stat, appVersion, onDemand }).reason).toBe(reason);
});
