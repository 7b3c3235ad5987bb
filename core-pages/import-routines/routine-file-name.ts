/** The name of a file that is made of a routine. */
export function fileNameOfRoutine(name: string, ending: string): string {
  const slug = name.replace(/[^A-Za-z0-9]+/g, "-").replace(/^-|-$/g, "");
  return (slug || "import-routine") + ending;
}
