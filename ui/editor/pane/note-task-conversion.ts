import { localDay } from "../../note/properties/conditional-formatting";
import { declaredTypeOfMeta } from "../../note/types/type-names";
import { noteFrontmatterRecord } from "./note-type-backfill";
import {
  createNoteTypeChangeController,
  type NoteTypeChangeOptions,
  type TypeChangeRequest,
  type TypeChangeResult,
} from "./note-type-change";

type ConvertibleNote = Parameters<typeof declaredTypeOfMeta>[0] & { readonly id?: string; readonly locked?: boolean };

export interface ConversionData {
  get(noteId: string): Promise<ConvertibleNote | null>;
  commitNoteTypeChange: NoteTypeChangeOptions["data"]["commitNoteTypeChange"];
}

/** What a menu calls the conversion of this note; null when there is none. */
export function noteTaskConversionLabel(note: ConvertibleNote): string | null {
  const target = conversionTarget(note);
  return target && `Convert file to ${target}`;
}

/**
 * Makes a task of a note, or a note of a task. Gives the new type, or null when nothing was converted; rejects when
 * it couldn't be.
 */
export async function convertNoteOrTask(
  note: ConvertibleNote,
  data: ConversionData,
  options: {
    /** Another way to change the type, as of a pane that has the note open. No answer leaves it to this function. */
    readonly applyTypeChange?: (
      type: string,
      request: TypeChangeRequest,
    ) => Promise<TypeChangeResult | null | undefined>;
  } = {},
): Promise<string | null> {
  const target = conversionTarget(note);
  if (!target || !note.id) return null;
  const noteId = note.id;
  const request: TypeChangeRequest = {
    changeOrigin: "convert-note-task",
    ...(target === "task" && { initialValues: { due: localDay() } }),
  };
  const given = await options.applyTypeChange?.(target, request);
  if (given) return outcomeOf(given, target, null);

  const current = await data.get(noteId);
  if (!current || conversionTarget(current) !== target) return null;
  const controller = createNoteTypeChangeController({
    noteId,
    data,
    async getFrontmatter() {
      const latest = await data.get(noteId);
      if (!latest) throw new Error("The note no longer exists.");
      if (conversionTarget(latest) !== target) {
        throw new Error("The note type changed before the conversion could be applied.");
      }
      return noteFrontmatterRecord(latest);
    },
  });
  try {
    return outcomeOf(await controller.apply(target, request), target, controller.getState().error);
  } finally {
    controller.destroy();
  }
}

function conversionTarget(note: ConvertibleNote): "task" | "note" | null {
  if (note.locked) return null;
  // A book that became a task would forget that it was one.
  const type = declaredTypeOfMeta(note);
  return type === "note" ? "task" : type === "task" ? "note" : null;
}

function outcomeOf({ status, message }: TypeChangeResult, target: string, error: Error | null): string | null {
  if (status === "committed") return target;
  if (status === "cancelled") return null;
  throw error ?? new Error(message ?? "The type conversion could not be committed.");
}
