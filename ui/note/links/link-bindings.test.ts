import fc from "fast-check";
import { describe, expect, it } from "vitest";
import {
  createLinkBindingPreparation,
  createTargetLinkBinding,
  createTombstoneLinkBinding,
  createUnresolvedLinkBinding,
  indexLinkBindings,
  LINK_BINDING_PREPARATION_MEMBER,
  linkBindingKey,
  linkSpecToTargetSpec,
  normalizeLinkSpec,
  parseLinkBinding,
  parseLinkBindingDocument,
} from "./link-bindings";
import type { LinkTargetSpec } from "./records";
import {
  assertShareProjectionDocument,
  createShareLinkBinding,
  indexShareLinkBindings,
  normalizePolicyNote,
  ownerBindingFromShareBinding,
  parseShareLinkBinding,
  projectOwnerBinding,
  updateShareLinkProjection,
} from "./share-link-bindings";

const plan = { target: "Plan" };
const a = { originVaultId: "v1", noteId: "a" };

describe("binding keys", () => {
  it.each<[LinkTargetSpec, string]>([
    [plan, "binding:v1:n%3A1:Plan:note"],
    [{ target: "x/Größe", heading: " A:b " }, "binding:v1:n%3A1:x%2FGr%C3%B6%C3%9Fe:heading:A%3Ab"],
    [{ target: "P", block: "b1" }, "binding:v1:n%3A1:P:block:no-heading::b1"],
    [{ target: "P", block: "b1", heading: "H" }, "binding:v1:n%3A1:P:block:heading:H:b1"],
  ])("are stored as %j", (spec, key) => {
    expect(linkBindingKey(" n:1 ", spec).key).toBe(key);
  });

  it("are the same for a stored record, and differ for different targets", () => {
    const text = fc.string({ unit: "binary", maxLength: 6 });
    const spec = fc.record({ target: text, heading: text, block: text }, { requiredKeys: ["target"] });
    fc.assert(
      fc.property(spec, spec, (one, other) => {
        const binding = createUnresolvedLinkBinding("n", one);
        expect(parseLinkBinding(binding.key, JSON.parse(JSON.stringify(binding)))).toEqual(binding);
        expect(normalizeLinkSpec(linkSpecToTargetSpec(binding.spec))).toEqual(binding.spec);
        const isSame = JSON.stringify(normalizeLinkSpec(one)) === JSON.stringify(normalizeLinkSpec(other));
        expect(binding.key === linkBindingKey("n", other).key).toBe(isSame);
      }),
      { numRuns: 1000, seed: 1 },
    );
  });

  it("need a source and a whole target", () => {
    expect(() => linkBindingKey(" ", plan)).toThrow("Link binding source note id is required");
    expect(() => createTargetLinkBinding("n", plan, { originVaultId: " ", noteId: "" })).toThrow("origin vault id");
    expect(() => createTargetLinkBinding("n", plan, { originVaultId: "v", noteId: " " })).toThrow("target note id");
  });
});

it("reads the binding document and leaves out what isn't right", () => {
  const bound = createTargetLinkBinding("n", plan, a, { updatedAt: "t" });
  const gone = createTombstoneLinkBinding("n", { target: "Old" }, { deletedAt: "t" });
  const document = {
    __schema: 1,
    [LINK_BINDING_PREPARATION_MEMBER]: { version: 1, generation: 2, preparedAt: "t", bindingCount: -1 },
    [bound.key]: bound,
    [gone.key]: gone,
    "binding:v1:n:Other:note": { ...bound, key: "binding:v1:n:Other:note" },
    [linkBindingKey("m", plan).key]: { ...bound, state: "other" },
  };
  const snapshot = parseLinkBindingDocument(JSON.parse(JSON.stringify(document)));
  expect(snapshot.records).toEqual([bound, gone]);
  expect(snapshot.preparation).toEqual({ version: 1, generation: 2, preparedAt: "t" });
  const index = indexLinkBindings(snapshot, " v1 ");
  expect([...index.keysBySourceNoteId.get("n")!]).toEqual([bound.key, gone.key]);
  expect([...index.keysByTargetNoteId]).toEqual([["a", new Set([bound.key])]]);
  expect(index.originVaultId).toBe("v1");
});

it("refuses a preparation that counts wrong", () => {
  const good = { generation: 0, preparedAt: "t", unresolvedCount: 0 };
  expect(createLinkBindingPreparation(good)).toEqual({ version: 1, ...good });
  expect(() => createLinkBindingPreparation({ ...good, bindingCount: -1 })).toThrow(
    "Link binding preparation binding count must be a non-negative integer",
  );
});

describe("the bindings of a share", () => {
  const seen = new Set(["n", "a"]);

  it("never name a note outside it", () => {
    const project = (noteId: string, originVaultId: string | null = null) =>
      projectOwnerBinding(createTargetLinkBinding("n", plan, { originVaultId: "v1", noteId }), seen, originVaultId);
    expect(project("a")).toMatchObject({ state: "target", target: a });
    expect(project("secret")).toEqual({ ...project("a"), state: "unavailable", target: undefined });
    expect(project("a", "v2")?.state).toBe("unavailable");
    expect(projectOwnerBinding(createUnresolvedLinkBinding("n", plan), seen)?.state).toBe("unavailable");
    expect(projectOwnerBinding(createTombstoneLinkBinding("n", plan), seen)).toBeNull();
    expect(projectOwnerBinding(createTargetLinkBinding("secret", plan, a), seen)).toBeNull();
    expect(() => createShareLinkBinding("secret", plan, a, seen)).toThrow("source must be accessible");
  });

  it("come back to the owner, bound only to notes of the same vault", () => {
    const shared = createShareLinkBinding("n", plan, a, seen);
    expect(parseShareLinkBinding(shared.key, JSON.parse(JSON.stringify(shared)))).toEqual(shared);
    expect(ownerBindingFromShareBinding(shared, seen, { updatedAt: "t" })).toEqual(
      createTargetLinkBinding("n", plan, a, { updatedAt: "t" }),
    );
    expect(ownerBindingFromShareBinding(shared, seen, { originVaultId: "v2" }).state).toBe("unresolved");
  });

  it("follow the owner's for the notes that changed", () => {
    const bound = createTargetLinkBinding("n", plan, a);
    const owner = (...records: (typeof bound)[]) => indexLinkBindings({ records }, "v1");
    const first = updateShareLinkProjection({}, owner(bound), seen, { affectedSourceNoteIds: ["n"] });
    expect(first.changedKeys).toEqual([bound.key]);
    expect(indexShareLinkBindings(first.document).records).toEqual([projectOwnerBinding(bound, seen)]);
    expect(updateShareLinkProjection(first.document, owner(bound), seen, { affectedSourceNoteIds: ["n"] })).toEqual({
      document: first.document,
      changedKeys: [],
    });
    const hidden = updateShareLinkProjection(first.document, owner(bound), new Set(["n"]), {
      affectedTargetNoteIds: ["a"],
    });
    expect(hidden.document[bound.key]).toMatchObject({ state: "unavailable" });
    const removed = updateShareLinkProjection(first.document, owner(), seen, { affectedSourceNoteIds: ["n"] });
    expect(removed.document).toEqual({ __schema: 1 });
    expect(() => assertShareProjectionDocument(first.document)).not.toThrow();
    expect(() => assertShareProjectionDocument({ [bound.key]: bound })).toThrow(
      "cannot be used as a share-link projection",
    );
  });

  it("go by tidy note records", () => {
    expect(
      normalizePolicyNote({ id: " a ", title: " ", subdir: "/x//y/", filename: "e\u0301.md", private: "yes" }),
    ).toEqual({
      id: "a",
      title: "Untitled",
      type: "note",
      subdir: "x/y",
      filename: "\u00e9.md",
      kind: "note",
    });
  });
});
