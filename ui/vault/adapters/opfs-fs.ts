import type { VaultWriterGrant } from "../../../shared/fs/types";
import { FsAccessFs } from "./fs-access-fs";

const WRITER_LOCK = "quimbel:opfs-writer:v1";

/** A vault in the browser's private storage, in which one window at a time writes. */
export class OpfsFs extends FsAccessFs {
  declare readonly acquireWriterGrant?: () => Promise<VaultWriterGrant | null>;

  constructor(root: FileSystemDirectoryHandle, locks: Pick<LockManager, "request"> | undefined = navigator.locks) {
    super(root);
    if (locks) this.acquireWriterGrant = () => requestWriterGrant(locks);
  }

  static async create(): Promise<OpfsFs> {
    return new OpfsFs(await navigator.storage.getDirectory());
  }
}

/** The lock lasts as long as the promise that its holder returns. */
function requestWriterGrant(locks: Pick<LockManager, "request">): Promise<VaultWriterGrant | null> {
  return new Promise((resolve, reject) => {
    const request = locks.request(WRITER_LOCK, { mode: "exclusive", ifAvailable: true }, async (lock) => {
      if (!lock) return;
      const { promise: released, resolve: letGo } = Promise.withResolvers<void>();
      resolve({
        release() {
          letGo();
          return request.then(() => {});
        },
      });
      await released;
    });
    // Without the lock it ends at once. After a grant nobody hears of this.
    request.then(() => resolve(null), reject);
  });
}
