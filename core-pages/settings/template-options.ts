import type { TemplateItem } from "../../ui/editor/kit/contracts/slash-services";
import type { SettingsOption } from "../../ui/kit/settings/controls";
import { createTemplates } from "../../ui/note-actions/templates";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";

/** The templates of a vault; none when they can't be read. */
export async function listVaultTemplates(data: VaultDataLayer | null): Promise<readonly TemplateItem[]> {
  if (!data) return [];
  return createTemplates(data)
    .listTemplates()
    .catch(() => []);
}

/** What a template can be chosen from. One that was deleted stays in sight for as long as it is set. */
export function templateSelectOptions(
  currentId: string | null,
  templates: readonly TemplateItem[],
  targetType: string,
): readonly SettingsOption[] {
  const suffixOf = (type: string | null | undefined) =>
    type === targetType ? "" : type ? `  (for ${type})` : "  (any)";
  const isMissing = currentId && !templates.some(({ id }) => id === currentId);
  return [
    { value: "", label: "— None —" },
    ...templates.map((template) => ({ value: template.id, label: template.title + suffixOf(template.targetType) })),
    ...(isMissing ? [{ value: currentId, label: "(missing template — was deleted?)" }] : []),
  ];
}
