/*
 * Tests the anchor service against a note session and the data layer's own anchor function, with a
 * small fake port in between. The tests open a map on a text, read its headings, ask for an anchor
 * and look at what the note says afterwards. A heading must come from the very source that is
 * passed with it, since the service compares the records by identity.
 */
import { expect, it } from "vitest";
import { createNoteProjection } from "../../editor/surfaces/projection/open-projection";
import { type EnsureAnchorOptions, ensureBlockAnchor } from "../../note/structure/ensure-block-anchor";
import type { NoteReferenceBodySource } from "../../note-session/ports";
import { settled, TestWorld } from "../../note-session/test-world";
import { parseMindmapSource } from "../source/parse-source";
import { createMindmapAnchorService } from "./anchor-service";

/**
 * The note is opened twice: the lease lets a test see and change the body, and the other handle
 * feeds the projection the service reads. The body source caught on registration is where the fake
 * port writes.
 */
async function openMap(text: string) {
  let registered: NoteReferenceBodySource | null = null;
  const world = new TestWorld(text, {
    registerFileReferenceBodySource: (_, source) => {
      registered = source;
      return () => {};
    },
  });
  const lease = await world.open();
  const projection = createNoteProjection(await world.open(), { kind: "whole" });
  const mode = { isReading: false };
  // Counts the edits that come through the data layer's port. What the service writes itself
  // through the projection isn't counted.
  let writes = 0;
  const port = {
    // This lock keeps no order between callers, so it can't be what makes two requests end in a
    // single write.
    withMutationLock: <T>(_: string, work: () => Promise<T>) => settled().then(work),
    readRegisteredBody: () => registered!.getSnapshot().body,
    applyRegisteredBodyEdit: async (_: string, { origin }: { origin: string }, mutate: never) => {
      writes += 1;
      return { handled: true, value: registered!.applyEdit!({ origin }, mutate) } as never;
    },
  };
  const service = createMindmapAnchorService({
    noteId: "n",
    projection,
    ensureBlockAnchor: (noteId, block, options: EnsureAnchorOptions) =>
      ensureBlockAnchor(port as never, noteId, block, options),
    isReading: () => mode.isReading,
  });
  const read = () => {
    const { text: content = "", revision } = projection.getCurrent();
    return parseMindmapSource(content, revision);
  };
  return { lease, service, read, world, mode, writes: () => writes };
}

it("gives a heading an anchor once, and proves that it names this heading", async () => {
  // The first "# A" stands in a code fence and is no heading, so index 1 is the last line. The
  // heading above it has the same text, so an anchor on the wrong line would show.
  const { service, read, lease, writes } = await openMap("```\n# A\n```\n# A\n# A\n");
  const source = read();
  const [first, again] = await Promise.all([
    service.ensureHeadingAnchor(source, source.headings[1]!),
    service.ensureHeadingAnchor(source, source.headings[1]!),
  ]);
  expect(again.blockId).toBe(first.blockId);
  expect(first.heading.id).toBe(`anchor:${first.blockId}`);
  expect(lease.getCurrent().body).toBe(`\`\`\`\n# A\n\`\`\`\n# A\n# A <!--mm:${first.blockId}-->\n`);
  const now = read();
  await expect(service.ensureHeadingAnchor(now, now.headings[1]!)).resolves.toMatchObject({ blockId: first.blockId });
  expect(writes()).toBe(1);
});

it.each([
  ["a text has a link's anchor too", "# A ^x\n\ntext ^x\n", "# A <!--mm:ID--> ^x\n\ntext ^x\n"],
  ["a heading has no name yet", "#\n", "# <!--mm:ID-->\n"],
])("also anchors where %s", async (_, text, expected) => {
  const { service, read, lease } = await openMap(text);
  const source = read();
  const { blockId, heading } = await service.ensureHeadingAnchor(source, source.headings[0]!);
  expect(heading.id).toBe(`anchor:${blockId}`);
  expect(lease.getCurrent().body).toBe(expected.replace("ID", blockId));
});

it("tells copies of a heading apart, and leaves the first what was kept for it", async () => {
  const copied = "# A <!--mm:ab bg=#aa00ff-->\n";
  // Asked for the first copy, the service keeps "ab" there and gives the other two new ids. Asked
  // for the second, it changes that one alone. Either way the first line stays as it was, and each
  // copy keeps its bg value.
  for (const used of [0, 1]) {
    const { service, read, lease } = await openMap(copied.repeat(3));
    const source = read();
    const { blockId } = await service.ensureHeadingAnchor(source, source.headings[used]!);
    expect(blockId === "ab").toBe(used === 0);
    expect(lease.getCurrent().body.startsWith(copied)).toBe(true);
    expect(lease.getCurrent().body.replaceAll(/mm:\w+/g, "mm:ab")).toBe(copied.repeat(3));
  }
});

it.each<[string, string, (map: Awaited<ReturnType<typeof openMap>>) => void]>([
  ["stale-source", "# A\n", ({ lease }) => lease.replaceRange(0, 0, "x\n")],
  ["read-only", "# A\n", ({ world }) => world.setAuthority({ status: "read-only", readOnly: true, reason: "viewer" })],
  [
    "read-only",
    "# A\n",
    ({ mode }) => {
      mode.isReading = true;
    },
  ],
  ["released", "# A\n", ({ service }) => service.dispose()],
])("refuses with %s, and writes nothing", async (code, text, meanwhile) => {
  const map = await openMap(text);
  const source = map.read();
  meanwhile(map);
  // Taken after the disturbance, because in the stale case that changes the text itself.
  const before = map.lease.getCurrent().body;
  await expect(map.service.ensureHeadingAnchor(source, source.headings[0]!)).rejects.toMatchObject({ code });
  expect(map.lease.getCurrent().body).toBe(before);
});
