/** A routine may be called something longer than a file can be. */
const MAX_SLUG_LENGTH = 100;

/** The name of a file that is made of a routine. */
export function fileNameOfRoutine(name: string, ending: string): string {
  const slug = name
    .replace(/[^A-Za-z0-9]+/g, "-")
    .slice(0, MAX_SLUG_LENGTH)
    .replace(/^-|-$/g, "");
  return (slug || "import-routine") + ending;
}
