/*
 * Checks the records that bind a link in a note to what it leads to: how their keys are built,
 * that they survive being stored as JSON, and what is left of them in a share. A key comes from
 * the source note and the normalized link alone, so a binding keeps its key whatever its state.
 * The share tests then narrow the owner's bindings to a set of accessible notes.
 */
import fc from "fast-check";
import { describe, expect, it } from "vitest";
import {
  createTargetLinkBinding,
  createTombstoneLinkBinding,
  createUnresolvedLinkBinding,
  linkBindingKey,
  linkSpecToTargetSpec,
  normalizeLinkSpec,
  parseLinkBinding,
} from "./link-bindings";
import type { LinkTargetSpec } from "./records";
import { createShareLinkBinding, parseShareLinkBinding, projectOwnerBinding } from "./share-link-bindings";

const plan = { target: "Plan" };
const a = { originVaultId: "v1", noteId: "a" };

describe("binding keys", () => {
  // Colons part the fields of a key, so those inside a name are escaped, and outer spaces are
  // trimmed: " n:1 " becomes n%3A1. A block without a heading says so in a field of its own.
  it.each<[LinkTargetSpec, string]>([
    [plan, "binding:v1:n%3A1:Plan:note"],
    [{ target: "x/Größe", heading: " A:b " }, "binding:v1:n%3A1:x%2FGr%C3%B6%C3%9Fe:heading:A%3Ab"],
    [{ target: "P", block: "b1" }, "binding:v1:n%3A1:P:block:no-heading::b1"],
    [{ target: "P", block: "b1", heading: "H" }, "binding:v1:n%3A1:P:block:heading:H:b1"],
  ])("are stored as %j", (spec, key) => {
    expect(linkBindingKey(" n:1 ", spec).key).toBe(key);
  });

  it("are the same for a stored record, and differ for different targets", () => {
    // This unit draws from all code points but lone surrogates, so separators, spaces and control
    // characters turn up in names too.
    const text = fc.string({ unit: "binary", maxLength: 6 });
    // Heading and block may be missing as well as empty or blank, which normalizing has to bring
    // to one form.
    const spec = fc.record({ target: text, heading: text, block: text }, { requiredKeys: ["target"] });
    fc.assert(
      fc.property(spec, spec, (one, other) => {
        const binding = createUnresolvedLinkBinding("n", one);
        expect(parseLinkBinding(binding.key, JSON.parse(JSON.stringify(binding)))).toEqual(binding);
        expect(normalizeLinkSpec(linkSpecToTargetSpec(binding.spec))).toEqual(binding.spec);
        const isSame = JSON.stringify(normalizeLinkSpec(one)) === JSON.stringify(normalizeLinkSpec(other));
        // Holds both ways: links that normalize alike must share a key, and others must not, or
        // one binding would overwrite another.
        expect(binding.key === linkBindingKey("n", other).key).toBe(isSame);
      }),
      { numRuns: 1000, seed: 1 },
    );
  });

  it("need a source and a whole target", () => {
    expect(() => linkBindingKey(" ", plan)).toThrow("Link binding source note id is required");
    // Both ids are blank here, so the message also shows that the vault is checked before the
    // note.
    expect(() => createTargetLinkBinding("n", plan, { originVaultId: " ", noteId: "" })).toThrow("origin vault id");
    expect(() => createTargetLinkBinding("n", plan, { originVaultId: "v", noteId: " " })).toThrow("target note id");
  });
});

describe("the bindings of a share", () => {
  // The accessible notes of the share; "secret" stands for any note outside it.
  const seen = new Set(["n", "a"]);

  it("never name a note outside it", () => {
    const project = (noteId: string, originVaultId: string | null = null) =>
      projectOwnerBinding(createTargetLinkBinding("n", plan, { originVaultId: "v1", noteId }), seen, originVaultId);
    expect(project("a")).toMatchObject({ state: "target", target: a });
    // Apart from the state and the missing target, the result must equal that for an accessible
    // note, so nothing else in it may give the hidden id away.
    expect(project("secret")).toEqual({ ...project("a"), state: "unavailable", target: undefined });
    // The note id is accessible, but the binding is of vault v1, and an id counts only within the
    // vault asked for.
    expect(project("a", "v2")?.state).toBe("unavailable");
    expect(projectOwnerBinding(createUnresolvedLinkBinding("n", plan), seen)?.state).toBe("unavailable");
    expect(projectOwnerBinding(createTombstoneLinkBinding("n", plan), seen)).toBeNull();
    // Here the source is outside the share, so the whole binding is dropped rather than marked
    // unavailable. Creating one from such a source throws instead.
    expect(projectOwnerBinding(createTargetLinkBinding("secret", plan, a), seen)).toBeNull();
    expect(() => createShareLinkBinding("secret", plan, a, seen)).toThrow("source must be accessible");
  });

  it("are the same once they were stored", () => {
    const shared = createShareLinkBinding("n", plan, a, seen);
    expect(parseShareLinkBinding(shared.key, JSON.parse(JSON.stringify(shared)))).toEqual(shared);
  });
});
