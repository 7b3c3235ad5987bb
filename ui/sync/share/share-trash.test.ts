/*
 * Runs `ShareTrash` on an in-memory store with a stubbed remote. Each case records one deleted
 * file through `see`, runs one operation and reads the outcome from `list`, which waits for the
 * changes queued before it.
 */
import { expect, it } from "vitest";
import { MemorySyncStateStore } from "../safety/memory-state-store";
import type { SeenRevision, ShareRemote } from "./share-remote";
import { ShareTrash } from "./share-trash";

const NOW = Date.UTC(2026, 5, 1);
const WEEK = 7 * 24 * 3600_000;

function openTrash(remote: object = {}): ShareTrash {
  return new ShareTrash({
    ...{ state: new MemorySyncStateStore(), stateScope: "s", now: () => NOW },
    // A throw in here leaves the queue of changes rejected, so the next `list` fails the test.
    onError: (error) => expect.fail(String(error)),
    remoteOf: () => remote as ShareRemote,
    bringBack: async () => {},
    onChange: () => {},
    isReturned: () => false,
  });
}

const trashed = (relativePath: string) => {
  const meta = { fileId: "1", relativePath, trashedAt: Date.UTC(2009, 0, 1), originalSize: 1, deleted: false };
  return { rootScopeId: "root", pathToken: relativePath, meta } as SeenRevision;
};

// The limit lies 30 days before `NOW`: 7 days is within it, 35 days is past it. The recorded
// `trashedAt` of 2009 is too old in both cases, so `createdAt` decides.
it.each([
  ["keeps what was deleted a week ago by somebody whose clock is years behind", NOW - WEEK, 1],
  ["purges what was deleted long ago", NOW - 5 * WEEK, 0],
])("%s", async (_, createdAt, left) => {
  const remote = { trashedHeadOf: async () => ({ createdAt }), purge: async () => {} };
  const trash = openTrash(remote);
  trash.see(trashed("a.md"));
  await trash.purgeOld();
  expect(await trash.list()).toHaveLength(left);
});

it.each([
  ["a picture", "![[Sea view.png|300]]", true],
  ["a picture by its path", "![](assets/Sea%20view.png)", true],
  ["a banner", "---\nbanner: assets/Sea view.png\n---\n", true],
  ["a link", "[[Sea view.png]]", true],
  ["words alone", "Ask Bob about Sea view.png", false],
])("keeps a deleted file from others once the note that shows it is private: %s", async (_, text, isPrivate) => {
  const trash = openTrash();
  trash.see(trashed("in/Sea view.png"));
  const bytes = new TextEncoder().encode(text);
  // A file must be named in every text, so the same text twice gives that text's own answer.
  await trash.hideNamedIn([bytes, bytes], async () => true);
  expect((await trash.list()).map((file) => file.isPrivate === true)).toEqual([isPrivate]);
});
