/*
 * Checks that arbitrary stored values become a complete, stable search configuration, and that
 * view options resolve to usable settings. Hand-written cases cover the individual repairs, while
 * generated ones cover the round trip through normalizing, serializing and parsing. That round
 * trip matters because a configuration is normalized again on each read and write, so a second
 * pass must change nothing.
 */
import fc from "fast-check";
import { describe, expect, it } from "vitest";
import { DEFAULT_CONFIG, normalizeSearchConfig, parseSearchConfig, serializeSearchConfig } from "./search-config";
import {
  normalizeCalendarOptions,
  normalizeCardImage,
  resolveBoardCardWidths,
  resolveListPresentation,
} from "./view-options";

describe("search configuration", () => {
  it("reads a stored configuration", () => {
    // Nearly each member here needs a repair. The column "tags" is a string and the second "due" a
    // duplicate, so both go; the unknown direction "up" becomes "asc"; the preset "dropped"
    // doesn't exist, so the reference becomes null. The unknown member `mine` has to survive.
    const stored = {
      id: " s1 ",
      query: "type:task",
      activeView: "gone",
      defaultTemplate: 3,
      views: [
        {
          id: "a",
          name: "Board",
          type: "board",
          columns: [{ key: "due", pinned: true }, { key: "due" }, "tags"],
          sort: [{ key: "due", dir: "up" }],
          activeFilterPresetId: "dropped",
          group: { key: "status" },
          options: { cardWidth: 300 },
          newRowType: "task",
          newRowSubdir: "",
          mine: 1,
        },
        { id: "a", options: [] },
      ],
      filterPresets: [{ name: "Empty" }, { filters: [] }, { query: "tag:x" }, { name: "Mine", query: "tag:y" }],
    };
    // No view is called "gone", so the first becomes active. The new-row settings move from the
    // view to the configuration, the empty folder included, since it means the root. Empty presets
    // are dropped before numbering, which is why the third one stored becomes "filter-preset-1".
    expect(normalizeSearchConfig(stored)).toEqual({
      id: "s1",
      query: "type:task",
      activeView: "a",
      defaultTemplate: null,
      newRowType: "task",
      newRowSubdir: "",
      filterPresets: [
        { id: "filter-preset-1", name: "Filter 1", query: "tag:x", filters: [] },
        { id: "filter-preset-2", name: "Mine", query: "tag:y", filters: [] },
      ],
      views: [
        {
          id: "a",
          name: "Board",
          type: "board",
          columns: [{ key: "due", pinned: true }],
          sort: [{ key: "due", dir: "asc" }],
          filter: [],
          filterQuery: "",
          activeFilterPresetId: null,
          group: { key: "status" },
          options: { cardWidth: 300 },
          mine: 1,
        },
        {
          id: "view-2",
          name: "View",
          type: "table",
          columns: [],
          sort: [],
          filter: [],
          filterQuery: "",
          activeFilterPresetId: null,
          group: null,
          pagination: { mode: "global" },
        },
      ],
    });
  });

  it("never brings back a setting that was taken away, not even after a save", () => {
    const views = [{ ...DEFAULT_CONFIG.views[0], newRowType: "task" }];
    // The member is present but undefined, and that presence stops the lookup in the views.
    // Normalizing also strips the setting from the view; otherwise it would be lifted again after
    // JSON had dropped the undefined member.
    const cleared = { ...DEFAULT_CONFIG, views, newRowType: undefined };
    expect(parseSearchConfig(serializeSearchConfig(cleared)).config).not.toHaveProperty("newRowType");
  });

  it("gives ids and names that no other preset has", () => {
    // The second preset's fallback id is already taken by the first, so it becomes
    // "filter-preset-2 (2)"; the third repeats a taken id and falls back to "filter-preset-3".
    const filterPresets = [
      { id: "filter-preset-2", query: "a" },
      { query: "b" },
      { id: "filter-preset-2", query: "c" },
    ];
    const { filterPresets: presets } = normalizeSearchConfig({ filterPresets });
    expect(new Set(presets.map((preset) => preset.id)).size).toBe(3);
  });

  // Blank text and valid JSON that isn't an object count as no configuration, not as an error.
  // Extreme nesting must come back as a message instead of overflowing the stack.
  it.each([
    ["", null],
    ["42", null],
    ["{", expect.stringMatching(/JSON/)],
    [`{"views":${"[".repeat(100_000)}${"]".repeat(100_000)}}`, expect.stringMatching(/deeper/)],
  ])("answers a text without a configuration by the default one", (text, error) => {
    expect(parseSearchConfig(text)).toEqual({ config: DEFAULT_CONFIG, error });
  });

  it("reads back what it wrote, and writes equal configurations alike", () => {
    // Real member names with random JSON values get past the lookup of members and exercise the
    // type checks behind it.
    const view = fc.dictionary(
      fc.constantFrom("id", "name", "type", "columns", "sort", "filter", "group", "options", "newRowSubdir"),
      fc.jsonValue({ maxDepth: 3 }),
    );
    const config = fc.dictionary(
      fc.constantFrom("id", "query", "activeView", "defaultTemplate", "newRowType", "filterPresets"),
      fc.jsonValue({ maxDepth: 3 }),
    );
    fc.assert(
      fc.property(config, fc.array(view), (stored, views) => {
        const normal = normalizeSearchConfig({ ...stored, views });
        const text = serializeSearchConfig(normal);
        expect(normalizeSearchConfig(normal)).toEqual(normal);
        expect(serializeSearchConfig(parseSearchConfig(text).config)).toBe(text);
        // Only the order of the top-level members is reversed here.
        const reversed = Object.fromEntries(Object.entries(normal).reverse());
        expect(serializeSearchConfig(reversed)).toBe(text);
      }),
    );
  });
});

describe("view options", () => {
  it("resolves what each layout reads", () => {
    // Swapped bounds are put in order first, then 900 is clamped to the upper one, 500.
    expect(resolveBoardCardWidths({ minCardWidth: 500, maxCardWidth: 300, cardWidth: 900 })).toEqual({
      autoFitColumns: false,
      minCardWidth: 300,
      maxCardWidth: 500,
      cardWidth: 500,
    });
    // A null maximum means no upper bound, yet the minimum still lifts 200 to 400.
    expect(resolveBoardCardWidths({ minCardWidth: 400, maxCardWidth: null, cardWidth: 200 })).toMatchObject({
      maxCardWidth: null,
      cardWidth: 400,
    });
    // The title field, blank names and repeats drop out of the description.
    expect(normalizeCalendarOptions({ titleField: "name", descriptionFields: ["name", "", "a", "a"] }, "week")).toEqual(
      {
        mode: "week",
        titleField: "name",
        descriptionFields: ["a"],
      },
    );
    expect(normalizeCardImage({ source: "property", key: "  " })).toEqual({ source: "auto", fit: "cover" });
    // Compact density wins over the three preview lines asked for.
    expect(resolveListPresentation({ listDensity: "compact", listPreviewLines: 3 })).toMatchObject({
      previewLines: 0,
      showDate: false,
    });
  });
});
