import { asPlainObject, type PlainObject } from "../../../shared/json/values";
import { deviceTexts, type TextStore } from "../../platform/device-texts";
import { NEW_ROWS_KEY_PREFIX } from "../../vault/startup/device-keys";
import { activeVaultKey } from "../../vault/startup/page-vault";
import type { SearchView } from "../contract/view";
import type { FieldValues } from "./defaults";

/** What somebody was filling in under a table when they left it. This device keeps it until the table is shown again. */
export class KeptRow {
  private readonly key = NEW_ROWS_KEY_PREFIX + activeVaultKey();

  private constructor(
    private readonly view: Pick<SearchView, "config" | "options">,
    private readonly texts: TextStore,
  ) {}

  static async open(view: Pick<SearchView, "config" | "options">): Promise<KeptRow> {
    return new KeptRow(view, await deviceTexts.open([NEW_ROWS_KEY_PREFIX]));
  }

  read(): FieldValues | null {
    const row = this.readAll()[this.place];
    return row ? asPlainObject(row) : null;
  }

  /** Null once there is nothing to come back to. */
  write(row: FieldValues | null): void {
    const { [this.place]: kept, ...others } = this.readAll();
    if (!row && !kept) return;
    const rows = row ? { ...others, [this.place]: row } : others;
    if (Object.keys(rows).length > 0) this.texts.setItem(this.key, JSON.stringify(rows));
    else this.texts.removeItem(this.key);
  }

  /** Names the view as its host does. Those in the text of a note have only their queries. */
  private get place(): string {
    const { noteId, searchNodeId, searchNodeKey, viewStateStorageKey } = this.view.options;
    const name = searchNodeId ?? searchNodeKey ?? viewStateStorageKey;
    return JSON.stringify([noteId, viewStateStorageKey, name ?? this.view.config.query]);
  }

  private readAll(): PlainObject {
    return readRows(this.texts, this.key);
  }
}

/** Forgets what was being filled in under tables of notes that say nothing to anybody else by now. */
export async function forgetKeptRows(noteIds: ReadonlySet<string>): Promise<void> {
  const texts = await deviceTexts.open([NEW_ROWS_KEY_PREFIX]);
  for (const name of Array.from({ length: texts.length }, (_, at) => texts.key(at)!)) {
    const rows = Object.entries(readRows(texts, name));
    const rest = rows.filter(([place]) => !isBelow(place, noteIds));
    if (rest.length === 0) texts.removeItem(name);
    else if (rest.length < rows.length) texts.setItem(name, JSON.stringify(Object.fromEntries(rest)));
  }
}

function isBelow(place: string, noteIds: ReadonlySet<string>): boolean {
  return [...noteIds].some((id) => place.startsWith(`[${JSON.stringify(id)},`));
}

function readRows(texts: TextStore, name: string): PlainObject {
  try {
    return asPlainObject(JSON.parse(texts.getItem(name) ?? "{}"));
  } catch {
    return {};
  }
}
