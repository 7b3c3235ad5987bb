import type { IVaultFs, StagedVerifiedWrite, VerifiedWriteSession } from "../../../shared/fs/types";

/** Every path, as after a change of a whole folder. */
const EVERY_PATH = "*";

export interface WriteAnnouncements {
  /** Hears which paths are about to change. The change waits for it, and doesn't happen when it fails. */
  before(paths: readonly string[]): void | Promise<void>;
  /** Hears when the change is over, whether it worked or not. */
  after?(paths: readonly string[]): void;
  /** The paths that are worth a word; without it, all. */
  announces?(path: string): boolean;
}

/** The same storage, which tells of every change before it reaches the files. */
export function createWriteAnnouncingFs(fs: IVaultFs, announcements: WriteAnnouncements): IVaultFs {
  const { announces = () => true } = announcements;
  const announced = async <T>(
    paths: readonly string[],
    change: () => Promise<T>,
    changed: readonly string[] = paths,
  ): Promise<T> => {
    await announcements.before(paths);
    try {
      return await change();
    } finally {
      announcements.after?.(changed);
    }
  };

  type Change = (...args: unknown[]) => Promise<unknown>;
  /** An operation that changes the files at some of its arguments. */
  const files =
    (change: Change, pathsOf: (args: readonly unknown[]) => readonly unknown[]): Change =>
    (...args) =>
      announced((pathsOf(args) as string[]).filter(announces), () => change(...args));
  const folders =
    (change: Change): Change =>
    (...args) => {
      const concerns = args.some((path) => typeof path === "string" && (path === "" || announces(path)));
      return concerns ? announced([EVERY_PATH], () => change(...args)) : change(...args);
    };
  const first = (args: readonly unknown[]) => args.slice(0, 1);
  const second = (args: readonly unknown[]) => args.slice(1, 2);
  const both = (args: readonly unknown[]) => args.slice(0, 2);

  const stagedWrite = (write: StagedVerifiedWrite): StagedVerifiedWrite => ({
    path: write.path,
    expectedSha256: write.expectedSha256,
    commit: () => announced([write.path].filter(announces), () => write.commit(), [write.path]),
    abort: () => write.abort(),
    finalize: () => write.finalize(),
  });
  const session = (inner: VerifiedWriteSession): VerifiedWriteSession => ({
    stage: async (path, bytes) => stagedWrite(await inner.stage(path, bytes)),
    close: () => inner.close(),
  });

  const wrappers: Readonly<Record<string, (operation: Change) => unknown>> = {
    write: (change) => files(change, first),
    writeNew: (change) => files(change, first),
    writeAtomicDirect: (change) => files(change, first),
    writeVerified: (change) => files(change, first),
    delete: (change) => files(change, first),
    rename: (change) => files(change, both),
    copyVerified: (change) => files(change, second),
    renameDir: folders,
    deleteDir: folders,
    prepareVerifiedWriteSession: (prepare) => async (items: unknown) => {
      const inner = (await prepare(items)) as VerifiedWriteSession | null;
      return inner && session(inner);
    },
  };
  const createBackgroundIoScope = () => createWriteAnnouncingFs(fs.createBackgroundIoScope?.() ?? fs, announcements);
  const operations = new Map<PropertyKey, unknown>([["createBackgroundIoScope", createBackgroundIoScope]]);
  return new Proxy(fs, {
    get(_, name) {
      const value: unknown = Reflect.get(fs, name, fs);
      if (operations.has(name)) return operations.get(name);
      if (typeof value !== "function") return value;
      const bound = value.bind(fs) as Change;
      const wrap = typeof name === "string" && Object.hasOwn(wrappers, name) ? wrappers[name] : undefined;
      const operation = wrap ? wrap(bound) : bound;
      operations.set(name, operation);
      return operation;
    },
  });
}
