/** About how many bytes a record holds: its own texts and bytes, which is where large ones are large. */
export function sizeOfRecord(value: unknown): number {
  if (typeof value === "string") return value.length;
  if (value instanceof Uint8Array) return value.length;
  if (typeof value !== "object" || value === null) return 8;
  let size = 0;
  for (const member of Object.values(value)) {
    size += typeof member === "string" || member instanceof Uint8Array ? member.length : 8;
  }
  return size;
}
