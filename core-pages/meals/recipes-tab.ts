/*
 * Shows the recipe library as a search view in a panel and supplies the buttons for importing and
 * creating recipes. The first refresh mounts the view with the arrangement kept on this device, or
 * with the default one; while that view exists, later refreshes only set the subtitle. Changes to
 * the arrangement pass through one callback that updates the copy in memory and writes it to local
 * storage. The import entries share a last step that runs a dialog and announces its result.
 */
import { failureMessage } from "../../shared/error-message";
import { buildElement } from "../../ui/kit/build-element";
import { openWhenLoaded } from "../../ui/kit/keep-typing";
import { showToast } from "../../ui/kit/toast";
import { nativeFetchCapabilities } from "../../ui/meals/import/native-fetch";
import type { RecipeExtractMode } from "../../ui/meals/import/recipe-extract-dialog";
import { normalizeSearchConfig, type SearchConfig } from "../../ui/records/search/search-config";
import { shellActions } from "../../ui/records/workspace/shell-actions";
import type { SearchViewHandle } from "../../ui/results/contract/options";
import { rowsWithoutTemplates } from "../../ui/results/live-session";
import { mountSearchView } from "../../ui/results/mount";
import { pageViewOptions } from "../../ui/shell/page-host";
import { readDeviceKey, writeDeviceKey } from "../../ui/vault/startup/device-keys";
import { createMealsButton, createMealsMenu } from "./page-controls";
import type { TabPorts, TabView } from "./page-services";

/**
 * The scope key of the local settings is appended, so each scope on a device keeps its own
 * arrangement.
 */
const CONFIG_KEY = "quimbel:meals-recipes:";

/** The recipe library as it looks before anybody has arranged it. */
export function defaultRecipesSearchConfig(): SearchConfig {
  // The order of the arguments becomes the order of the columns, and each of them starts out
  // visible.
  const columns = (...keys: readonly string[]) => keys.map((key) => ({ key, visible: true }));
  // Spread into both views, so each starts sorted by title and unfiltered. The spread is shallow:
  // both literals hold the same sort and filter arrays, and changing one of them in place would
  // change the other view too.
  const view = { sort: [{ key: "title", dir: "asc" }], filter: [], filterQuery: "", pagination: { mode: "global" } };
  // Goes through the same normalizer as a stored arrangement in read(), so the caller gets the
  // same kind of value from either source.
  return normalizeSearchConfig({
    query: "type:recipe",
    filterPresets: [],
    activeView: "cards",
    views: [
      {
        ...view,
        id: "cards",
        name: "Cards",
        type: "bento",
        columns: columns(
          "title",
          "custom:image",
          "custom:cuisine",
          "custom:course",
          "custom:rating",
          "custom:lastCooked",
          "tags",
        ),
        activeFilterPresetId: null,
        group: null,
        options: {
          cardImage: { source: "property", key: "custom:image", fit: "cover" },
          cardProperties: ["custom:totalTime", "custom:cuisine", "custom:course", "custom:rating", "tags"],
          showFieldLabels: false,
        },
      },
      {
        ...view,
        id: "table",
        name: "Table",
        type: "table",
        columns: [
          { key: "title", visible: true, width: 280 },
          ...columns(
            "custom:servings",
            "custom:totalTime",
            "custom:course",
            "custom:cuisine",
            "custom:rating",
            "custom:lastCooked",
            "tags",
          ),
        ],
        activeFilterPresetId: null,
        group: null,
        options: {},
      },
    ],
  });
}

/** All recipes, as cards or as a table. */
export class RecipesTab implements TabView {
  readonly panel = buildElement("div", { class: "meals-recipes" });
  readonly actions: readonly HTMLElement[];
  /**
   * Stays null when mounting throws, which is what lets the next refresh try again.
   */
  private view: SearchViewHandle | null = null;
  private readonly key: string;
  private readonly importing;

  constructor(private readonly ports: TabPorts) {
    const { ctx, data } = ports.services;
    this.key = CONFIG_KEY + data.getLocalSettingsScopeKey();
    this.importing = createMealsMenu("Import", "download", [
      { label: "From a web page…", onSelect: () => void this.importPage() },
      { label: "From a text…", onSelect: () => void this.extract("text") },
      { label: "From a photo…", onSelect: () => void this.extract("photo") },
    ]);
    this.actions = [
      this.importing.element,
      createMealsButton("New recipe", {
        primary: true,
        icon: "add",
        // The dialog of the context comes first, then that of the shell; with neither, the click
        // does nothing. The function is called apart from its object, so it must not rely on
        // `this`.
        onClick: () => (ctx.openNewFileDialog ?? shellActions.newNoteFromShell)?.({ defaultType: "recipe" }),
      }),
    ];
  }

  refresh(): void {
    this.ports.setSubtitle("Your recipe library");
    // It follows the vault by itself.
    if (!this.view) this.mount();
  }

  destroy(): void {
    this.importing.close();
    this.view?.destroy();
  }

  private async importPage(): Promise<void> {
    // Asked at each click. Where pages can't be fetched, the method ends with a hint and no dialog
    // is loaded.
    if (!nativeFetchCapabilities().fetchRecipePages) {
      const message =
        "Use the Quimbel web clipper on a recipe page — sites with structured recipe data import in one click.";
      showToast({ message });
      return;
    }
    // The dynamic import stands inside the callback, so the dialog's code is not requested before
    // the callback runs.
    await this.import(() =>
      openWhenLoaded(import("../../ui/meals/import/recipe-url-import-dialog"), ({ showRecipeUrlImportDialog }) =>
        showRecipeUrlImportDialog({ data: this.ports.services.data }),
      ),
    );
  }

  private extract(mode: RecipeExtractMode): Promise<void> {
    return this.import(() =>
      openWhenLoaded(import("../../ui/meals/import/recipe-extract-dialog"), ({ showRecipeExtractDialog }) =>
        showRecipeExtractDialog({ data: this.ports.services.data, mode }),
      ),
    );
  }

  private async import(ask: () => Promise<string | null>): Promise<void> {
    const { services } = this.ports;
    const imported = await services.attempt("The recipe could not be imported.", ask);
    // A missing result and a null value both end quietly. The page may have gone while the dialog
    // was open, hence the check after the wait.
    if (imported?.value && !services.isDestroyed) services.announce("Recipe imported.", imported.value);
  }

  private mount(): void {
    // Follows each change, because a switch of view reports only the id of the view. Were this
    // still the starting value, sorting the cards and then switching to the table would write the
    // old sort back.
    let config = this.read();
    const keep = (changed: SearchConfig) => {
      config = changed;
      writeDeviceKey(localStorage, this.key, JSON.stringify(changed));
    };
    const results = buildElement("div", { class: "meals-library" });
    this.panel.replaceChildren(results);
    try {
      // `keep` is passed twice, as the change callback and as onPresentationChange, so both routes
      // are stored alike. The options after the spread win over those of the page.
      this.view = mountSearchView(results, config, keep, null, {
        ...pageViewOptions(this.ports.services.ctx),
        source: "meals",
        searchNodeKey: "meals-recipes",
        rowSource: rowsWithoutTemplates(this.ports.services.data),
        emptyState: {
          icon: "meals",
          title: "No recipes yet",
          text: "Write one down, or import one from a web page, a text or a photo.",
        },
        includePrivate: true,
        allowCreate: false,
        persistActiveView: false,
        presentationLocal: true,
        onPresentationChange: keep,
        onActiveViewChange: (activeView) => keep({ ...config, activeView }),
      });
    } catch (error) {
      console.warn("[meals] the recipe library could not be shown", error);
      const text = failureMessage("Recipes could not be shown.", error);
      this.panel.replaceChildren(buildElement("p", { class: "meals-state", role: "alert", text }));
    }
  }

  private read(): SearchConfig {
    try {
      // A key that was never written reads as the text "null" and leads to the default. Text that
      // is no JSON throws and ends at the same default, so a damaged entry can't keep the library
      // from opening.
      const stored: unknown = JSON.parse(readDeviceKey(localStorage, this.key) ?? "null");
      return stored === null ? defaultRecipesSearchConfig() : normalizeSearchConfig(stored);
    } catch {
      return defaultRecipesSearchConfig();
    }
  }
}
