/*
 * Words a number of files by giving `countOf` the singular noun.
 */
import { countOf } from "../../../shared/count-of";
export function countFiles(count: number): string {
  return countOf(count, "file");
}
