/*
 * Gathers a view's settings for new notes and pages, shows them in a dialog and writes the answer
 * back as one patch. openSearchSettings() prepares the options and, once the folder tree is
 * loaded, hands them to showSearchSettingsDialog(), which knows nothing of the view and resolves
 * with an answer, or with null when cancelled. After the dialog come a question about a folder
 * outside the query's path and the loading of the template. Nothing is changed in the view until
 * the last step, so backing out earlier leaves it as it was.
 */
import { asPlainObject } from "../../../shared/json/values";
import type { TemplateItem } from "../../editor/kit/contracts/slash-services";
import { buildElement } from "../../kit/build-element";
import { createButton, createField } from "../../kit/controls";
import { openWhenLoaded } from "../../kit/keep-typing";
import { openModalFrame } from "../../kit/modal-shell";
import { createNumberInput, numberIn } from "../../kit/number-input";
import { getNoteTypeRegistry } from "../../note/types/shared-registry";
import { createTemplates } from "../../note-actions/templates";
import type { SearchConfig } from "../../records/search/search-config";
import type { FolderTreeNode } from "../../vault/index/listings";
import { SEARCH_TABLE_PAGE_SIZE_MAX, SEARCH_TABLE_PAGE_SIZE_MIN } from "../../vault/settings/limits";
import { getSettings } from "../../vault/settings/settings";
import type { SearchView } from "../contract/view";
import { newRowContext, newRowTypeChoices, type TypeChoice } from "./defaults";
import "./new-rows.css";

type PageMode = "all" | "global" | "custom";

export interface SearchSettingsOptions {
  /** The view makes notes. */
  readonly showNewItems: boolean;
  readonly typeOptions: readonly TypeChoice[];
  readonly type: string;
  readonly folder: string | undefined;
  readonly defaultFolderForType: (type: string) => string;
  readonly folders: readonly string[];
  readonly loadTemplates: (type: string) => Promise<readonly TemplateItem[]>;
  /**
   * Null stands for the type's own default template.
   */
  readonly templateId: string | null;
  /** Only for tables. */
  readonly pagination?: { readonly mode: PageMode; readonly pageSize: number | null; readonly globalPageSize: number };
}

export interface SearchSettingsAnswer {
  readonly type: string;
  /** Undefined leaves the folder to the type. */
  readonly folder: string | undefined;
  readonly templateId: string | null;
  /**
   * Absent when the dialog had no page settings. The size is there only for "custom" with a number
   * of at least 1.
   */
  readonly pagination?: { readonly mode: PageMode; readonly pageSize?: number };
}

/** Lets a person say what new items of a search are, where they go, and how many rows a page has. */
export async function openSearchSettings(view: SearchView): Promise<void> {
  // The type choices and the context below are read from the registry, so it has to be loaded
  // before either.
  await getNoteTypeRegistry().ensureLoaded();
  const { config, active, can, data } = view;
  const context = newRowContext(view);
  const templates = createTemplates(data);
  const paging = asPlainObject(active.pagination);
  const { searchTablePageSize: globalPageSize } = getSettings().general;
  const options: Omit<SearchSettingsOptions, "folders"> = {
    showNewItems: can.create,
    typeOptions: newRowTypeChoices(config.newRowType ?? context.type),
    type: context.type,
    folder: config.newRowSubdir,
    defaultFolderForType: (type) => data.getSubdirForType(type),
    loadTemplates: (type) => {
      const { chain } = getNoteTypeRegistry().resolve(type);
      // A type without a chain is looked up by its own name, so the list of target types is never
      // empty.
      return templates.listTemplates({ targetType: type, targetTypes: chain.length > 0 ? chain : [type] });
    },
    templateId: config.defaultTemplate,
    ...(active.type === "table" && {
      pagination: {
        // A view that says nothing has pages.
        mode: paging["mode"] === "all" || paging["mode"] === "custom" ? paging["mode"] : "global",
        pageSize: typeof paging["pageSize"] === "number" ? paging["pageSize"] : null,
        globalPageSize,
      },
    }),
  };
  const answer = await openWhenLoaded(data.listFolderTree(), (tree) =>
    showSearchSettingsDialog({ ...options, folders: listFolders(tree) }),
  );
  if (!answer || view.isDestroyed) return;
  const { folder, type, templateId, pagination } = answer;
  const asked = context.query.subdir;
  // Either folder may contain the other. With the query at "work/notes", both "work" and
  // "work/notes/new" pass, and "home" is asked about. No folder and the vault root ("") are both
  // falsy and raise no question.
  if (can.create && folder && asked && !isInside(folder, asked) && !isInside(asked, folder)) {
    const isMeant = await view.dialogs.confirm({
      heading: "Folder mismatch",
      message: `Notes saved to "${folder}/" may not appear in this search because the query filters by path "${asked}".`,
      confirmText: "Use anyway",
      cancelText: "Cancel",
    });
    if (!isMeant || view.isDestroyed) return;
  }
  // Null passes through as it is. If the template can't be opened, its id is stored instead, so a
  // failed load doesn't lose the choice.
  const defaultTemplate = templateId && (await data.openFile(templateId).catch(() => templateId));
  const patch: { -readonly [Key in keyof SearchConfig]?: SearchConfig[Key] | undefined } = {};
  if (can.create) {
    Object.assign(patch, { newRowType: type, newRowSubdir: folder, defaultTemplate });
    // The key is set to undefined and not left out, so that the patch itself mentions it whenever
    // the folder is another than before.
    if (folder !== config.newRowSubdir) patch.suppressFolderConfirm = undefined;
  }
  if (pagination) {
    // Read from the view again, since a person may have had the dialog open for long. The answer
    // is laid over the old paging: { mode: "custom", pageSize: 50 } with { mode: "all" } keeps the
    // 50, which the dialog offers again next time.
    patch.views = view.config.views.map((definition) =>
      definition.id === active.id
        ? { ...definition, pagination: { ...asPlainObject(definition.pagination), ...pagination } }
        : definition,
    );
  }
  view.applyConfigPatch(patch as Partial<SearchConfig>);
}

function isInside(folder: string, parent: string): boolean {
  // The slash keeps names with a common beginning apart: "work/a" is inside "work", "workshop"
  // isn't.
  return folder === parent || folder.startsWith(`${parent}/`);
}

/**
 * Lists a folder before those inside it, in the order of the tree. The root has an empty path and
 * is left out, though its children are visited.
 */
function listFolders(root: FolderTreeNode): string[] {
  const paths: string[] = [];
  const visit = (node: FolderTreeNode) => {
    if (node.path !== "") paths.push(node.path);
    for (const child of node.children ?? []) visit(child);
  };
  visit(root);
  return paths;
}

export function showSearchSettingsDialog(options: SearchSettingsOptions): Promise<SearchSettingsAnswer | null> {
  return new Promise((resolve) => {
    const shell = openModalFrame({
      testIdPrefix: "search-settings",
      dismissOnPress: false,
      onCancel: () => resolve(null),
      onKey(event) {
        // Enter saves from a text or number field. On a select or a button it keeps its usual use.
        if (event.key !== "Enter" || !(event.target as Element).matches("input")) return false;
        event.preventDefault();
        event.stopPropagation();
        submit();
        return true;
      },
    });
    const { pagination } = options;
    const type = buildElement(
      "select",
      { class: "kit-input", onChange: () => void changeType() },
      options.typeOptions.map(({ value, label, invalid }) =>
        buildElement("option", { value, text: label, disabled: invalid }),
      ),
    );
    type.value = options.type;
    const folderList = buildElement(
      "datalist",
      { id: "search-settings-folders" },
      options.folders.map((path) => buildElement("option", { value: path })),
    );
    const folder = buildElement("input", {
      type: "text",
      class: "kit-input",
      list: folderList.id,
      autocomplete: "off",
      spellcheck: "false",
    });
    // An empty field means the folder of the type, so the vault root, stored as "", has to be
    // shown as "/". submit() turns it back.
    folder.value = options.folder === "" ? "/" : (options.folder ?? "");
    const template = buildElement("select", { class: "kit-input" });
    const templateField = createField("Template", template, "Mark a note as a template to add one.");
    let load = 0;
    // Held apart from the select, whose options are rebuilt for each type. Only a choice by the
    // person changes it, as setting the select's value in code fires no change event.
    let templateId = options.templateId;
    template.addEventListener("change", () => {
      templateId = template.value || null;
    });

    const mode = buildElement(
      "select",
      { class: "kit-input", onChange: showSize },
      (
        [
          ["all", "All rows on one page"],
          ["global", `Pages of ${pagination?.globalPageSize ?? ""} (as in Settings)`],
          ["custom", "Pages of a size of its own"],
        ] as const
      ).map(([value, text]) => buildElement("option", { value, text })),
    );
    mode.value = pagination?.mode ?? "all";
    const size = createNumberInput(
      {
        value: pagination?.pageSize ?? pagination?.globalPageSize,
        min: SEARCH_TABLE_PAGE_SIZE_MIN,
        max: SEARCH_TABLE_PAGE_SIZE_MAX,
      },
      { class: "kit-input", "aria-label": "Rows on a page" },
    );

    shell.card.classList.add("search-settings-dialog", "auth-modal-card--growing");
    shell.titleEl.textContent = "Search settings";
    if (options.showNewItems) {
      shell.body.append(
        createField("New items are", type),
        createField(
          "Folder for new items",
          folder,
          "Leave it empty for the folder of the type; “/” is the vault root.",
        ),
        folderList,
        templateField,
      );
      // Fills the placeholder and the templates for the type that is set at the start, which no
      // change event would do.
      void changeType();
    }
    if (pagination) {
      const pages = createField("Pages", mode);
      pages.append(size);
      shell.body.append(pages);
      showSize();
    }
    shell.footer.append(
      createButton({ label: "Cancel", onClick: () => shell.cancel() }),
      createButton({ label: "Save", kind: "primary", onClick: submit }),
    );
    (options.showNewItems ? type : mode).focus();

    function showSize(): void {
      size.hidden = mode.value !== "custom";
    }

    async function changeType(): Promise<void> {
      load += 1;
      // The number of this call. If a person picks one type (1) and then another (2), and the
      // templates of the first arrive last, 1 no longer equals 2 and they are dropped.
      const number = load;
      folder.placeholder = options.defaultFolderForType(type.value) || "Vault root";
      template.replaceChildren(buildElement("option", { value: "", text: "Type’s default template" }));
      template.disabled = true;
      // A failed load counts as an empty list, so the select becomes usable again with the type's
      // default.
      const found = await options.loadTemplates(type.value).catch(() => []);
      if (number !== load || shell.isClosed()) return;
      template.append(
        ...found.map(({ id, title, targetType }) =>
          buildElement("option", { value: id, text: targetType ? title : `${title} (any type)` }),
        ),
      );
      // A template that is set but not in the list gets a disabled entry of its own. Without it
      // the select would have nothing to show for that id.
      if (templateId && !found.some(({ id }) => id === templateId)) {
        template.append(buildElement("option", { value: templateId, disabled: true, text: "Unavailable template" }));
      }
      template.value = templateId ?? "";
      template.disabled = false;
      const hint = templateField.querySelector<HTMLElement>(".kit-field-hint");
      if (hint) hint.hidden = found.length > 0;
    }

    function submit(): void {
      const typed = folder.value.trim();
      const chosen = mode.value as PageMode;
      // Fractions are cut off, so 25.7 gives 25. A field without a number gives 0, and then the
      // answer has no size.
      const rows = Math.trunc(numberIn(size) ?? 0);
      shell.close();
      // The folder loses the slashes at both ends: "/work/notes/" becomes "work/notes" and "/"
      // becomes "", the root, while an empty field gives undefined. The template comes from the
      // variable, so saving while the list is still loading keeps the earlier choice.
      resolve({
        type: type.value || options.type,
        folder: typed === "" ? undefined : typed.replace(/^\/+|(?<!\/)\/+$/g, ""),
        templateId,
        ...(pagination && { pagination: { mode: chosen, ...(chosen === "custom" && rows > 0 && { pageSize: rows }) } }),
      });
    }
  });
}
