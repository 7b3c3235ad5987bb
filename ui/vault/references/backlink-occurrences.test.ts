/*
 * Checks that backlinks get their lines from the notes' text when a start has left only stored
 * links. One link index is filled from text and its serialized links are handed to a second, so
 * each test begins with known counts and no lines, and a mocked reader records which notes were
 * opened.
 */
import { expect, it, vi } from "vitest";
import { createLinkIndex } from "../../note/links/link-index";
import { type BacklinkVault, refreshBacklinkOccurrences } from "./backlink-occurrences";

const BODIES: Readonly<Record<string, string>> = {
  plan: "",
  first: "Intro\n\nSee [[plan]]",
  second: "[[plan]] and [[plan]]",
  broken: "[[plan]]",
};

/** A vault as it is after a start: links are known, their lines are not. */
function startedVault() {
  const ports = {
    getNoteMeta: (id: string) => (id in BODIES ? { id, title: id, subdir: "" } : null),
    resolveWikilink: (_: string, { target }: { target: string }) => (target in BODIES ? target : null),
  };
  const before = createLinkIndex(ports);
  for (const [id, body] of Object.entries(BODIES)) before.indexNoteLinks(id, body);
  const links = createLinkIndex(ports);
  for (const [id, stored] of Object.entries(before.serializeLinkIndex())) links.keepStoredLinks(id, { links: stored });
  // Needs no body: the stored links are taken in by running the iterator to its end.
  for (const _ of links.readStoredLinks());
  const get = vi.fn(async (id: string) => {
    if (id === "broken") throw new Error("Unreadable.");
    return { content: BODIES[id]! };
  });
  return { links, get, isReadable: () => true } satisfies BacklinkVault;
}

it("finds the lines of backlinks that a start has left open, and reads no note twice", async () => {
  const vault = startedVault();
  const refresh = () => refreshBacklinkOccurrences(() => vault, "plan");
  const linesOf = (entries: Awaited<ReturnType<typeof refresh>>) =>
    Object.fromEntries(entries.map(({ source, occurrences }) => [source.id, occurrences.map(({ line }) => line)]));
  expect(linesOf(await refresh())).toEqual({ first: [3], second: [1, 1], broken: [] });
  vault.get.mockClear();
  await refresh();
  // Two notes now have as many occurrences as links and are skipped; the one that failed still has
  // 0 of 1 and is tried again.
  expect(vault.get.mock.calls).toEqual([["broken"]]);
});

it("gives nothing once another vault is open", async () => {
  const vault = startedVault();
  let active: typeof vault | null = vault;
  vault.get.mockImplementation(async () => {
    // The vault changes while the read is under way, so the returned text is not indexed and no
    // further note is opened.
    active = null;
    return { content: "[[plan]]" };
  });
  expect(await refreshBacklinkOccurrences(() => active, "plan")).toEqual([]);
  expect(vault.get).toHaveBeenCalledOnce();
});
