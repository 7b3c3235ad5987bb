import type { ToastOptions } from "../../kit/toast";
import { isShortcutCombo, type KeyCombo } from "./combos";
import type { ChangedShortcut, ShortcutDialogOptions } from "./shortcut-dialog";
import type { ShortcutRegistry } from "./shortcut-registry";

/** A favourite, as far as its shortcut needs to know it. */
export interface ShortcutFavourite {
  readonly id: string;
  /** A file, unless it says otherwise. */
  readonly kind?: string;
  readonly shortcut?: KeyCombo | null;
}

export interface FavouriteShortcutPorts<F extends ShortcutFavourite> {
  readonly registry: ShortcutRegistry;
  readonly favourites: {
    getFavourites(): { readonly items: readonly F[] };
    /** False when there is no such favourite any more. */
    setFavouriteShortcut(id: string, combo: KeyCombo | null): Promise<boolean>;
    onFavouritesChange(listener: () => void): () => void;
  };
  resolveName(favourite: F): string | null | undefined;
  activate(favourite: F): void;
  showDialog(options: ShortcutDialogOptions): Promise<ChangedShortcut | null>;
  showToast(options: ToastOptions): void;
}

const ID_PREFIX = "favourite:";

/** The favourite that a shortcut opens, or null for all others. */
export function favouriteOfShortcut(actionId: string): string | null {
  return actionId.startsWith(ID_PREFIX) ? actionId.slice(ID_PREFIX.length) : null;
}

/** Lets favourites have shortcuts. They are kept with the favourites, and only shown in the registry. */
export function FavouriteShortcuts<F extends ShortcutFavourite>(ports: FavouriteShortcutPorts<F>) {
  const { registry, favourites, showToast } = ports;
  const registered = new Map<string, { readonly label: string; readonly combo: KeyCombo | null }>();
  const handlers = new Map<string, () => void>();
  let isSyncing = false;

  const all = () => favourites.getFavourites().items;
  const labelOf = (favourite: F) => {
    const name = ports.resolveName(favourite) || "Untitled";
    return favourite.kind === "session" ? `Restore session “${name}”` : `Open “${name}”`;
  };

  function sync(): void {
    isSyncing = true;
    try {
      registerAll();
    } finally {
      isSyncing = false;
    }
  }

  function registerAll(): void {
    const current = new Map(all().map((favourite) => [ID_PREFIX + favourite.id, favourite]));
    for (const id of [...registered.keys()]) {
      if (current.has(id)) continue;
      registered.delete(id);
      handlers.delete(id);
      registry.unregister(id);
    }
    // Keys that one of them has lost may be those of another by now, also of one before it.
    for (const [id, { label, combo }] of registered) {
      if (combo === null || combo === current.get(id)?.shortcut) continue;
      registered.set(id, { label, combo: null });
      registry.register({ id, label, source: "user", defaultCombo: null });
    }
    for (const [id, favourite] of current) {
      const label = labelOf(favourite);
      const wanted = favourite.shortcut ?? null;
      // While another action has these keys, the favourite stays in the list without any.
      const isFree = isShortcutCombo(wanted) && registry.findConflicts(wanted, { excludeId: id }).length === 0;
      const combo = isFree ? wanted : null;
      const known = registered.get(id);
      if (known?.label === label && known.combo === combo) continue;
      handlers.set(id, () => {
        const found = all().find((item) => item.id === favourite.id);
        if (found) ports.activate(found);
      });
      registered.set(id, { label, combo });
      registry.register({ id, label, source: "user", defaultCombo: combo });
      registry.forgetOverride(id);
    }
  }

  async function save(id: string, combo: KeyCombo | null): Promise<void> {
    if (!(await favourites.setFavouriteShortcut(id, combo))) throw new Error("Favourite no longer exists");
  }

  return {
    /** By shortcut id, for whoever dispatches key presses. */
    handlers: handlers as ReadonlyMap<string, () => void>,
    sync,

    start(): () => void {
      sync();
      // The keys of commands are in another file of the vault, which may come later than the favourites.
      const endings = [favourites.onFavouritesChange(sync), registry.subscribe(() => isSyncing || sync())];
      return () => {
        for (const end of endings) end();
      };
    },

    /** Lets the user choose the keys. False when nothing was changed. */
    async edit(favourite: Pick<F, "id">): Promise<boolean> {
      sync();
      const before = new Map(all().map(({ id }) => [id, registry.getCombo(ID_PREFIX + id)]));
      const change = await ports.showDialog({ registry, actionId: ID_PREFIX + favourite.id });
      if (!change) return false;
      const undo = async () => {
        change.undo();
        await Promise.allSettled([...before].map(([id, combo]) => favourites.setFavouriteShortcut(id, combo)));
      };
      const displaced = change.displaced.map(({ id }) => favouriteOfShortcut(id));
      try {
        await save(favourite.id, change.combo);
        for (const id of displaced) if (id !== null) await save(id, null);
      } catch {
        await undo();
        showToast({ message: "Could not save the shortcut." });
        return false;
      }
      const commands = change.displaced.filter((_, index) => displaced[index] === null);
      if (commands.length > 0) {
        showToast({
          message: `${commands.map(({ label }) => label).join(", ")} no longer has a shortcut.`,
          action: { label: "Undo", onClick: () => void undo() },
          duration: 10_000,
        });
      }
      return true;
    },

    async clear(favourite: Pick<F, "id">): Promise<boolean> {
      try {
        await save(favourite.id, null);
        return true;
      } catch {
        showToast({ message: "Could not remove the shortcut." });
        return false;
      }
    },
  };
}
