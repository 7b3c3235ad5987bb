import { isFileChangedError } from "../../../../shared/fs/errors";
import { joinPath } from "../../../../shared/fs/paths";
import { LinkMaintenance, type LinkMaintenancePorts } from "../../../note/links/link-maintenance";
import type { LinkRewritePort, LinkRewriteProgress } from "../../../note/links/ports";
import { pathOfFileKey } from "../../index/path-rules";
import type { DataLayerInternals } from "../internals";

/** A note that can't be read or written, as while another program replaces it, is tried so often. */
const MAX_TRIES = 4;

/** Runs `rewrite` again with the notes that it failed on. False when some are left in the end. */
export async function rewriteAll(
  data: DataLayerInternals,
  port: LinkRewritePort,
  sourceIds: readonly string[],
  rewrite: (sourceIds: readonly string[], port: LinkRewritePort) => Promise<unknown>,
): Promise<boolean> {
  let left = sourceIds;
  const failures = new Map<string, unknown>();
  for (let tries = 1; left.length > 0 && tries <= MAX_TRIES; tries += 1) {
    for (const sourceId of left) failures.delete(sourceId);
    await rewrite(left, withFailures(data, port, failures));
    // A file that never rests has had its tries.
    left = [...failures].flatMap(([sourceId, error]) => (isFileChangedError(error) ? [] : [sourceId]));
  }
  const delayed = left.flatMap((source) => {
    const file = data.index.getFile(source);
    return file ? [joinPath(file.subdir, file.filename ?? file.title)] : [];
  });
  if (delayed.length > 0) data.deps.onLinksDelayed?.(delayed);
  return failures.size === 0;
}

/** Takes note of the notes that can't be read or written, but for those where that won't change. */
function withFailures(
  { index }: DataLayerInternals,
  port: LinkRewritePort,
  failures: Map<string, unknown>,
): LinkRewritePort {
  const watch = async <T>(sourceId: string, work: Promise<T>): Promise<T> => {
    try {
      return await work;
    } catch (error) {
      const file = index.getFile(sourceId);
      if (file && !index.getNoteMeta(sourceId)?.locked) failures.set(sourceId, error);
      throw error;
    }
  };
  return {
    ...port,
    readBody: (sourceId) => watch(sourceId, port.readBody(sourceId)),
    writeBody: (sourceId, ...change) => watch(sourceId, port.writeBody(sourceId, ...change)),
  };
}

/** Several runs at the same time, told as one. */
export function together(progress: LinkRewriteProgress | undefined): LinkRewriteProgress {
  let written = 0;
  return {
    shouldCancel: () => progress?.shouldCancel?.() ?? false,
    onProgress(_written, sourceId) {
      written += 1;
      progress?.onProgress?.(written, sourceId);
    },
  };
}

const maintenances = new WeakMap<DataLayerInternals, LinkMaintenance>();

export function linkMaintenance(data: DataLayerInternals): LinkMaintenance {
  let maintenance = maintenances.get(data);
  if (!maintenance) {
    maintenance = new LinkMaintenance(linkMaintenancePorts(data));
    maintenances.set(data, maintenance);
  }
  return maintenance;
}

/** The Markdown files of the vault, as link maintenance sees them. */
export function linkMaintenancePorts(data: DataLayerInternals): LinkMaintenancePorts {
  const { index } = data;
  return {
    index: index.links,
    notes: {
      getNoteMeta: (key) => index.getFile(key),
      listNotesByTitle: (title) => index.listFilesByTitle(title),
      listIndexedNotes: () => index.listNoteMeta(),
      lookupNoteIdByTitle: (target) => index.lookupFile(target),
      findBareFileForTarget(target) {
        const key = index.lookupFile(target);
        return key !== null && pathOfFileKey(key) !== null ? data.getFile(key) : null;
      },
    },
    warn: (message, details) => console.warn(message, details),
    createSessionId: () => crypto.randomUUID().slice(0, 8),
  };
}
