import { expect, it } from "vitest";
import { MemorySyncStateStore } from "../safety/memory-state-store";
import type { SeenRevision, ShareRemote } from "./share-remote";
import { ShareTrash } from "./share-trash";

const NOW = Date.UTC(2026, 5, 1);
const WEEK = 7 * 24 * 3600_000;

it.each([
  ["keeps what was deleted a week ago by somebody whose clock is years behind", NOW - WEEK, 1],
  ["purges what was deleted long ago", NOW - 5 * WEEK, 0],
])("%s", async (_, createdAt, left) => {
  const remote = { trashedHeadOf: async () => ({ createdAt }), purge: async () => {} };
  const trash = new ShareTrash({
    ...{ state: new MemorySyncStateStore(), stateScope: "s", now: () => NOW },
    onError: (error) => expect.fail(String(error)),
    remoteOf: () => remote as unknown as ShareRemote,
    bringBack: async () => {},
    onChange: () => {},
    isReturned: () => false,
  });
  const meta = { fileId: "1", relativePath: "a.md", trashedAt: Date.UTC(2009, 0, 1), originalSize: 1, deleted: false };
  trash.see({ rootScopeId: "root", pathToken: "token", meta } as SeenRevision);
  await trash.purgeOld();
  expect(await trash.list()).toHaveLength(left);
});
