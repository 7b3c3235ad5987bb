import { nameOfRest } from "../../../../shared/count-of";
import { asPlainObject, isPlainObject } from "../../../../shared/json/values";
import { showToast } from "../../../kit/toast";
import { listOptionsOf } from "../../../note/properties/list-options";
import { valueNamed } from "../../../note/properties/plain-data";
import { renameListOptionValues } from "../../../note/properties/rename-option-values";
import { formulasWithOptions } from "../../../search/formulas/holders";
import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";
import { isFormerVault } from "../../../vault/data-layer/workspace-scope";
import {
  type DeviceStore,
  OPTION_RENAMES_KEY_PREFIX,
  readDeviceKey,
  writeDeviceKey,
} from "../../../vault/startup/device-keys";
import { activeVaultKey } from "../../../vault/startup/page-vault";

/** The new values of a property's options, by the old ones. They are meant as one step. */
interface OptionRenames {
  readonly key: string;
  readonly renames: Readonly<Record<string, string>>;
}

/** Gives notes the new values of options, and then what searches for them. When the application ends in it, the next start goes on. */
export async function followOptionRenames(
  data: VaultDataLayer,
  { key, renames }: OptionRenames,
  store: DeviceStore = localStorage,
): Promise<void> {
  if (Object.keys(renames).length === 0) return;
  const unfinished = unfinishedRenames(store);
  const id = unfinished.add({ key, renames });
  const { failed, reason } = await renameListOptionValues(key, renames, data);
  if (failed.length > 0) {
    const keep = failed.length === 1 ? "keeps" : "keep";
    const message = `${nameOfRest(failed, "note")} could not be changed and ${keep} the old option, and so do searches that ask for it: ${reason}`;
    showToast({ message, duration: 15_000 });
  } else {
    const names = Object.entries(renames).map(([from, to]) => ({ from, to }));
    await data.renameInSearches({ of: "option", property: key, names });
    await tellOfFormulas(data, key, Object.keys(renames)).catch(() => {});
  }
  // A vault that was closed meanwhile has refused the rest.
  if (!isFormerVault(data)) unfinished.remove(id);
}

/** They stay as somebody wrote them, and would ask for options that no note has any more. */
async function tellOfFormulas(data: VaultDataLayer, key: string, options: readonly string[]): Promise<void> {
  const [definitions, queries] = await Promise.all([data.getPropertyDefs(), data.listSearchQueries()]);
  const holders = formulasWithOptions(definitions, queries, key, options);
  if (holders.length === 0) return;
  const names = holders.map((name) => `“${name}”`).join(", ");
  const former = options.length === 1 ? `“${options[0]}”` : "the old options";
  const message = `${names} will go on asking for ${former} in a formula until you change that there.`;
  showToast({ message, duration: 15_000 });
}

/** Goes on with what an earlier start has left. */
export async function finishOptionRenames(data: VaultDataLayer, store: DeviceStore = localStorage): Promise<void> {
  const unfinished = unfinishedRenames(store);
  const left = unfinished.read();
  if (left.length === 0) return;
  await data.reconcileStartupSources();
  const definitions = await data.getPropertyDefs();
  for (const [id, { key, renames }] of left) {
    if (isFormerVault(data)) return;
    const options = listOptionsOf(valueNamed(definitions, key)).map(({ value }) => value);
    // Where an option has the old name now, nobody can tell any more which notes mean that one.
    const taken = new Set([...options, ...Object.values(renames)]);
    const clear = Object.entries(renames).filter(([from]) => !taken.has(from));
    if (clear.length < Object.keys(renames).length) {
      const message = `The application ended while options of “${key}” got other names. Some notes may have the old ones.`;
      showToast({ message, duration: 0 });
    }
    await followOptionRenames(data, { key, renames: Object.fromEntries(clear) }, store);
    unfinished.remove(id);
  }
}

/** What the open vault has of them, by ids. A vault that opens meanwhile has its own. */
function unfinishedRenames(store: DeviceStore) {
  const place = OPTION_RENAMES_KEY_PREFIX + activeVaultKey();
  const read = (): readonly (readonly [id: string, renames: OptionRenames])[] => {
    try {
      const stored = Object.entries(asPlainObject(JSON.parse(readDeviceKey(store, place) ?? "null")));
      return stored.flatMap(([id, value]) => {
        const { key, renames } = asPlainObject(value);
        if (typeof key !== "string" || !isPlainObject(renames)) return [];
        return [[id, { key, renames: renames as OptionRenames["renames"] }] as const];
      });
    } catch {
      return [];
    }
  };
  const write = (all: ReturnType<typeof read>) =>
    writeDeviceKey(store, place, all.length > 0 ? JSON.stringify(Object.fromEntries(all)) : null);
  return {
    read,
    add(renames: OptionRenames): string {
      const id = crypto.randomUUID();
      write([...read(), [id, renames]]);
      return id;
    },
    remove: (id: string) => write(read().filter(([other]) => other !== id)),
  };
}
