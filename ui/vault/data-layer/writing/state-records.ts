import type { DataLayerInternals } from "../internals";

/** The paths of the records that a folder of the vault's state holds. Without the folder there are none. */
export async function listStateRecords({ fs }: Pick<DataLayerInternals, "fs">, folder: string): Promise<string[]> {
  if (!(await fs.stat(folder))) return [];
  const records: string[] = [];
  for await (const { kind, path } of fs.list(folder)) if (kind === "file") records.push(path);
  return records;
}
