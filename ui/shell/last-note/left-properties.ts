import { LEFT_PROPERTIES_TEXTS } from "../../../shared/bridge/device-texts";
import { unsavedProperties } from "../../editor/pane/unsaved-properties";
import { showToast } from "../../kit/toast";
import type { FrontmatterValue } from "../../note/text/records";
import { classifyAcquisitionError } from "../../note-session/classify-error";
import type { TextName } from "../../platform/device-stores";
import { deviceTexts } from "../../platform/device-texts";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";

export interface LeftProperty {
  readonly noteId: string;
  readonly key: string;
  /** Missing where it was taken away. */
  readonly value?: FrontmatterValue;
  readonly before?: FrontmatterValue;
  /** It was offered in another place of the vault, which may be a copy. */
  readonly isOffered?: boolean;
}

/**
 * Writes the properties that an earlier window could not save, and keeps on this device what this one can't, as on a drive
 * that is away. The answer ends that.
 */
export function followLeftProperties(data: VaultDataLayer, vaultKey: string): () => void {
  const name = `${LEFT_PROPERTIES_TEXTS}${vaultKey}` as const;
  let left: readonly LeftProperty[] = [];
  const keep = () => {
    // What a locked note says lies nowhere in the clear.
    const all = [...left, ...unsavedProperties.list()].filter(({ noteId }) => !data.getFile(noteId)?.locked);
    deviceTexts.write(name, all.length > 0 ? JSON.stringify(all) : null).catch(console.warn);
  };
  const write = async () => {
    left = await readLeftProperties(name);
    if (left.length === 0) return;
    const isWritten = await Promise.all(left.map((property) => writeProperty(data, property)));
    left = left.filter((_, at) => !isWritten[at]);
    keep();
  };
  let stop = () => {};
  let isOver = false;
  write()
    .catch(console.warn)
    .finally(() => {
      if (isOver) return;
      stop = unsavedProperties.onChange(keep);
      if (unsavedProperties.size > 0) keep();
    });
  return () => {
    isOver = true;
    stop();
  };
}

export async function readLeftProperties(name: TextName): Promise<readonly LeftProperty[]> {
  const text = await deviceTexts.read(name);
  const left: unknown = JSON.parse(text ?? "[]");
  return Array.isArray(left) ? left : [];
}

/** False when the next start has to try again. */
export async function writeProperty(data: VaultDataLayer, property: LeftProperty): Promise<boolean> {
  const { noteId, key, value, before } = property;
  const [{ describeChangedElsewhere, PropertyChangedElsewhereError, writeNoteProperty }, { createPaneData }] =
    await Promise.all([import("../../editor/pane/note-property-write"), import("../../editor/pane/vault-pane-data")]);
  try {
    const held = await data.get(noteId);
    // A repeating task that was ticked goes on to its next day.
    const note = { ...held?.customProperties, ...held?.frontmatter, type: data.getFile(noteId)?.type };
    const context = { data: createPaneData(data), note, known: [before, value], currentValue: before };
    await writeNoteProperty(noteId, key, value, context);
    return true;
  } catch (error) {
    if (error instanceof PropertyChangedElsewhereError) {
      if (property.isOffered) return true;
      const text = describeChangedElsewhere(`“${key}” of “${data.getFile(noteId)?.title}”`, value, error.current);
      showToast({ message: text, duration: 0 });
      return true;
    }
    return classifyAcquisitionError(error) === "missing-note";
  }
}

/** Forgets what was left of notes that say nothing to anybody else by now. */
export async function forgetLeftProperties(ids: ReadonlySet<string>): Promise<void> {
  for (const name of await deviceTexts.names(LEFT_PROPERTIES_TEXTS)) {
    const left = await readLeftProperties(name);
    const rest = left.filter(({ noteId }) => !ids.has(noteId));
    if (rest.length < left.length) await deviceTexts.write(name, rest.length > 0 ? JSON.stringify(rest) : null);
  }
}
