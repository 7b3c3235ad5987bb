import { BUILTIN_TYPE_DECLARATIONS } from "./builtins";
import type { ResolvedNoteType } from "./note-type";

/** The properties that somebody gave a type, in their order. What a built-in type has by itself is none of them. */
export function ownTypeProperties({ name, properties }: Pick<ResolvedNoteType, "name" | "properties">): string[] {
  const builtin = BUILTIN_TYPE_DECLARATIONS[name]?.materialisable ?? [];
  return properties.map(({ key }) => key).filter((key) => !builtin.includes(key));
}
