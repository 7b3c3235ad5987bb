/*
 * Checks when a note action is offered, what it is handed and how it is refused, against a real
 * test vault and a stubbed registry that holds one action. openActions installs the vault as the
 * active data layer, which the registry reads from, and the hook after each test takes it away
 * again. The tests then go through listApplicable or invoke and compare note ids, arguments or
 * error codes.
 */
import { afterEach, expect, it, vi } from "vitest";
import type { NoteActionQuery } from "../../records/plugin-api/note-actions";
import { noteText, openTestVault } from "../../vault/data-layer/test-vault";
import { installActiveDataLayer } from "../../vault/data-layer/workspace-scope";
import type { NoteActionRecord } from "../contracts/registry";
import { NoteActionRegistry } from "./note-actions";

afterEach(() => installActiveDataLayer(null));

/**
 * Note A has a type, two tags and a rating to match on, B is plain and S is private. The returned
 * controller ends the plug-in's scope, apart from any signal passed to a call.
 */
async function openActions(appliesTo: NoteActionQuery = {}, run: NoteActionRecord["run"] = vi.fn()) {
  const { data } = await openTestVault(
    {
      "A.md": noteText("a", "A", "", "type: book\ntags: [read, new]\nrating: 5\n"),
      "B.md": noteText("b", "B"),
      "S.md": noteText("s", "S", "", "private: true\n"),
    },
    { personalVaultIdentity: "vault" },
  );
  installActiveDataLayer(data);
  const ending = new AbortController();
  const action = {
    ...{ globalId: "hello:share", pluginId: "hello", title: "Share", surfaces: ["editor"], appliesTo, run },
    ...{ permissions: ["ui.note.action"], approvedPermissions: ["ui.note.action"], scopeSignal: ending.signal },
  } as unknown as NoteActionRecord;
  const reportError = vi.fn();
  const registries = { list: () => [action], get: (_: string, id: string) => (id === action.globalId ? action : null) };
  const registry = new NoteActionRegistry({ registries: registries as never, reportError });
  // Later keys win, so a test can replace the gesture or add a surface or signal.
  const invoke = (id = "a", more = {}) => registry.invoke("hello:share", id, { userGesture: true, ...more });
  return { registry, invoke, run, reportError, ending, data };
}

it.each([
  [{}, ["a", "b"]],
  [{ noteTypes: ["book"] }, ["a"]],
  [{ allTags: ["read", "old"] }, []],
  [{ anyTags: ["read", "old"] }, ["a"]],
  [{ requiredProperties: ["rating"] }, ["a"]],
] as [NoteActionQuery, string[]][])("is offered for notes that fit it: %j", async (query, ids) => {
  const { registry } = await openActions(query);
  const offered = (surface: string) =>
    ["a", "b", "s", "none"].filter((id) => registry.listApplicable(id, { surface }).length);
  // The private note and the unknown id must be missing from each result. The search surface stays
  // empty because the action names just the editor.
  expect([offered("editor"), offered("search")]).toEqual([ids, []]);
});

it("gets the note as it is, and a signal", async () => {
  const { invoke, run } = await openActions();
  await invoke();
  expect(run).toHaveBeenCalledWith(
    {
      note: expect.objectContaining({ id: "a", path: "A.md", type: "book", tags: ["read", "new"] }),
      ...{ surface: "editor", userGesture: true },
    },
    { signal: expect.any(AbortSignal) },
  );
});

it("runs only when somebody asked for it, and on what it is for", async () => {
  const { invoke, run, data, registry, ending } = await openActions({ noteTypes: ["book"] });
  const codes = [
    [invoke("a", { userGesture: "true" }), "user-gesture-required"],
    [registry.invoke("hello:other", "a", { userGesture: true }), "not-found"],
    [invoke("a", { surface: "search" }), "surface-denied"],
    [invoke("s"), "not-applicable"],
    [invoke("a", { signal: AbortSignal.abort() }), "cancelled"],
  ] as const;
  for (const [running, code] of codes) await expect(running).rejects.toMatchObject({ code: `note-action.${code}` });
  // Note A is still a book, so its new privacy alone makes the action inapplicable.
  await data.update("a", { private: true });
  await expect(invoke()).rejects.toMatchObject({ code: "note-action.not-applicable" });
  ending.abort();
  // The scope has ended as well, yet the code isn't "cancelled", because the note is matched
  // before the stop signal is looked at.
  await expect(invoke("b")).rejects.toMatchObject({ code: "note-action.not-applicable" });
  expect(run).not.toHaveBeenCalled();
});

it("tells of its failure, also when it went on after it was stopped", async () => {
  const stop = new AbortController();
  // The action aborts its own caller's signal and then resolves normally, so the refusal comes
  // from the check that follows the run.
  const { invoke, reportError } = await openActions({}, async () => stop.abort());
  await expect(invoke("a", { signal: stop.signal })).rejects.toMatchObject({ code: "note-action.cancelled" });
  expect(reportError).toHaveBeenCalledWith(expect.anything(), { pluginId: "hello", phase: "note-action" });
});
