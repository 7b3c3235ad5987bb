import { VAULT_CONFIG_FOLDER } from "../../../note/registry-files";
import { getWorkspaceScope, subscribeWorkspaceContext } from "../../../vault/data-layer/workspace-scope";
import { parseMathMacros } from "./math-macros";
import type { MathMacros } from "./math-typesetter";

const MATH_MACROS_PATH = `${VAULT_CONFIG_FOLDER}/math-macros.tex`;

export interface MathMacrosSnapshot {
  readonly macros: MathMacros;
  /** Rises with every change, so that formulas know when to be set anew. */
  readonly generation: number;
}

export interface MathMacrosStore {
  getSnapshot(): MathMacrosSnapshot;
  /** Waits for the load that runs, or starts one. */
  settle(): Promise<MathMacrosSnapshot>;
  /** The file is followed while anybody listens. */
  subscribe(listener: (snapshot: MathMacrosSnapshot) => void): () => void;
  dispose(): void;
}

export interface MathMacrosData {
  /** Null for a vault without macros. */
  readText?(path: string): Promise<string | null>;
  onVaultFileChange?(path: string, listener: () => void): (() => void) | undefined;
  onWorkspaceContextChange?(listener: () => void): (() => void) | undefined;
}

const NO_MACROS: MathMacros = Object.freeze({});

/** The window has one store, which goes on with the next vault. */
const openVault: MathMacrosData = {
  async readText(path) {
    try {
      const bytes = await getWorkspaceScope().dataLayer?.readFile(path);
      return bytes ? new TextDecoder().decode(bytes) : null;
    } catch {
      // Few vaults have such a file.
      return null;
    }
  },
  onVaultFileChange: (path, listener) => getWorkspaceScope().dataLayer?.onVaultFileChange(path, listener),
  onWorkspaceContextChange: (listener) => subscribeWorkspaceContext(listener),
};

/** Keeps the TeX macros of the vault, as its macros file has them. */
export function createMathMacrosStore({
  data = openVault,
  path = MATH_MACROS_PATH,
}: {
  readonly data?: MathMacrosData;
  readonly path?: string;
} = {}): MathMacrosStore {
  let snapshot: MathMacrosSnapshot = Object.freeze({ macros: NO_MACROS, generation: 0 });
  let disposed = false;
  /** Names the latest load: an older one must not put its result over it. */
  let latest = 0;
  let loading: Promise<MathMacrosSnapshot> | null = null;
  let stops: (() => void)[] = [];
  const listeners = new Set<(snapshot: MathMacrosSnapshot) => void>();

  const load = (): Promise<MathMacrosSnapshot> => {
    if (disposed) return Promise.resolve(snapshot);
    latest += 1;
    const mine = latest;
    const run = (async () => {
      const source = await data.readText?.(path);
      if (disposed || mine !== latest) return snapshot;
      const { macros, errors } = parseMathMacros(source);
      if (errors.length > 0) {
        console.warn(`[math-macros] ${path} has malformed macro definitions; they were skipped.`, errors);
      }
      if (!sameMacros(macros, snapshot.macros)) publish(macros);
      return snapshot;
    })();
    const settled = run.finally(() => {
      if (loading === settled) loading = null;
    });
    loading = settled;
    return settled;
  };

  const loadQuietly = () => {
    load().catch((error) => console.warn(`[math-macros] ${path} could not be read.`, error));
  };

  const publish = (macros: MathMacros) => {
    snapshot = Object.freeze({ macros: Object.freeze({ ...macros }), generation: snapshot.generation + 1 });
    for (const listener of [...listeners]) {
      try {
        listener(snapshot);
      } catch (error) {
        console.error("[math-macros] listener threw", error);
      }
    }
  };

  const start = () => {
    latest += 1;
    stops = [
      subscribeSafely(() => data.onVaultFileChange?.(path, loadQuietly)),
      subscribeSafely(() => data.onWorkspaceContextChange?.(changeWorkspace)),
    ];
    loadQuietly();
  };

  const stop = () => {
    latest += 1;
    for (const end of stops) {
      try {
        end();
      } catch {
        // Nothing is left to be heard either way.
      }
    }
    stops = [];
  };

  const changeWorkspace = () => {
    stop();
    snapshot = Object.freeze({ macros: NO_MACROS, generation: snapshot.generation });
    if (listeners.size > 0 && !disposed) start();
  };

  return Object.freeze<MathMacrosStore>({
    getSnapshot: () => snapshot,
    settle: () => loading ?? load(),
    subscribe(listener) {
      if (disposed) throw new Error("The math-macros store has been disposed");
      if (typeof listener !== "function") throw new TypeError("A math-macros listener is required");
      // Each subscription counts, also of the same function.
      const own = (next: MathMacrosSnapshot) => listener(next);
      listeners.add(own);
      if (listeners.size === 1) start();
      return () => {
        if (listeners.delete(own) && listeners.size === 0) stop();
      };
    },
    dispose() {
      if (disposed) return;
      disposed = true;
      stop();
      listeners.clear();
    },
  });
}

function subscribeSafely(subscribe: () => (() => void) | undefined): () => void {
  try {
    return subscribe() ?? (() => {});
  } catch {
    return () => {};
  }
}

function sameMacros(a: MathMacros, b: MathMacros): boolean {
  const names = Object.keys(a);
  return names.length === Object.keys(b).length && names.every((name) => a[name] === b[name]);
}

/** The macros of the open vault, for every formula of editors and previews. */
export const mathMacros = createMathMacrosStore();
