import { canonicalJson } from "../../../shared/json/canonical-json";
import { contentRevision } from "../../../shared/json/digest";
import type { ImportRoutine } from "./routine";

/**
 * Equal for routines that would write the same. Whoever has consented to one has not consented to another; its name,
 * where its scope came from and when it runs are no part of that.
 */
export function materialConfigurationSignature(
  routine: Pick<ImportRoutine, "version" | "source" | "query" | "identity" | "mappings" | "create">,
): string {
  const { version, source, query, identity, mappings } = routine;
  const { templateId: _, ...create } = routine.create;
  return contentRevision(canonicalJson({ version, source, query, identity, mappings, create }));
}
