/*
 * Keeps a card of figures in a container element in step with a live query over the notes of a
 * vault. Two things lead to a redraw: results of the query and configurations given to `update`.
 * Both are kept as fields, and `render` builds the whole card anew from them, with either the
 * figures or a diagnostic in it. The settings button opens a dialog whose answer goes through
 * `update` and then to the owner's callback. After `destroy`, late results, updates and dialog
 * answers are ignored.
 */
import { jsonEqual } from "../../../shared/json/values";
import { buildElement } from "../../kit/build-element";
import { isFormulaProperty } from "../../note/properties/derived";
import { ownValue, valueNamed } from "../../note/properties/plain-data";
import { currentPropertyDefinitions } from "../../note/properties/services";
import {
  type AggregateDiagnostic,
  type AggregateMetricValue,
  type AggregateStyle,
  type AggregateTextStyle,
  type AggregateWidgetConfig,
  aggregateDiagnostic,
  aggregateMetricValues,
  aggregateWatchedProperties,
  DEFAULT_AGGREGATE_LABEL_STYLE,
  DEFAULT_AGGREGATE_STYLE,
  DEFAULT_AGGREGATE_VALUE_STYLE,
  normalizeAggregateWidget,
} from "../../records/canvas/aggregate-widget";
import { createLiveQuery, type LiveQuery } from "../../search/live/live-query";
import { reduceAggregate } from "../../search/relations/aggregate";
import type { SearchResultRow } from "../../search/result";
import { withLaterChanges } from "../../sync/merge/json-merge";
import { getWorkspaceScope, type HeldVault } from "../../vault/data-layer/workspace-scope";
import { computeCalculatedValue } from "../columns/calculated";
import { watchedProps } from "../columns/visible-props";
import { openAggregateSettingsDialog } from "./settings-dialog";
import "./aggregate.css";

const WIDGET = "quimbel-aggregate-widget";

export interface AggregateWidgetOptions {
  readonly config: unknown;
  /** The vault whose notes are counted; the open one, unless given. */
  readonly workspaceScope?: HeldVault;
  /**
   * Goes into the container's data attributes and into the query's origin token. Without it, the
   * token says "global" in its place.
   */
  readonly noteId?: string | null;
  readonly widgetId?: string | null;
  /** Where the card stands. A "canvas-preview" only shows it. */
  readonly hostKind?: "note" | "region" | "canvas" | "canvas-preview";
  /** Stores a changed configuration. Without it, the card can't be changed. */
  readonly onConfigChange?: ((config: AggregateWidgetConfig) => void) | null;
}

export interface AggregateWidgetHandle {
  update(config: unknown): void;
  destroy(): void;
}

/** Shows numbers over the notes that a query finds, and keeps them current. */
export function mountAggregateWidget(container: HTMLElement, options: AggregateWidgetOptions): AggregateWidgetHandle {
  const widget = new AggregateWidget(container, options);
  return { update: (config) => widget.update(config), destroy: () => widget.destroy() };
}

/** Marks the place of a card that isn't live. */
export function renderAggregatePlaceholder(container: HTMLElement, text = "Aggregate card"): void {
  container.classList.add(WIDGET);
  container.replaceChildren(buildElement("div", { class: "quimbel-aggregate-placeholder", text }));
}

class AggregateWidget {
  private config: AggregateWidgetConfig;
  private rows: readonly SearchResultRow[] = [];
  /**
   * While this is set, the card shows it instead of the figures. The rows of the same result are
   * kept all the same.
   */
  private diagnostic: AggregateDiagnostic | null = null;
  private readonly workspaceScope: HeldVault;
  private readonly query: LiveQuery;
  /**
   * Set once and never cleared. It guards what may still arrive after the end: a query result, an
   * update, or the answer of an open dialog.
   */
  private isDestroyed = false;

  constructor(
    private readonly container: HTMLElement,
    private readonly options: AggregateWidgetOptions,
  ) {
    const { noteId, widgetId, hostKind = "note", workspaceScope = getWorkspaceScope() } = options;
    this.workspaceScope = workspaceScope;
    this.config = normalizeAggregateWidget(options.config);
    container.classList.add(WIDGET, `${WIDGET}--${hostKind}`);
    container.dataset["aggregateId"] = this.config.id;
    if (widgetId) container.dataset["widgetId"] = widgetId;
    if (noteId) container.dataset["noteId"] = noteId;
    // Draws once before the query exists, so that the container has its card and settings button
    // while the first result is awaited.
    this.render();
    this.query = createLiveQuery({
      workspaceScope,
      query: this.config.query,
      watchedProps: watchedProps(aggregateWatchedProperties(this.config)),
      originToken: `aggregate-widget:${noteId || "global"}:${widgetId || this.config.id}`,
      onResult: (result) => {
        if (this.isDestroyed) return;
        this.rows = result.rows;
        const before = this.diagnostic;
        this.diagnostic = aggregateDiagnostic(result);
        // A diagnostic that comes again with the same key leaves the card untouched, since a new
        // alert element could be read out again by a screen reader. Without a diagnostic the card
        // is redrawn on every result, because the rows may differ.
        if (!this.diagnostic || this.diagnostic.key !== before?.key) this.render();
      },
    });
  }

  /**
   * Takes any value, since it is normalised first. The rows at hand are kept, so a change of
   * label, style or function shows at once, without waiting for a result.
   */
  update(next: unknown): void {
    if (this.isDestroyed) return;
    const before = this.config;
    this.config = normalizeAggregateWidget(next);
    this.container.dataset["aggregateId"] = this.config.id;
    const properties = aggregateWatchedProperties(this.config);
    // Compares sorted copies, so the order of the properties doesn't count: metrics on Price and
    // Count that swap places leave the live query alone.
    const isSame =
      this.config.query === before.query &&
      jsonEqual([...properties].sort(), [...aggregateWatchedProperties(before)].sort());
    if (!isSame) this.query.update({ query: this.config.query, watchedProps: watchedProps(properties) });
    this.render();
  }

  /**
   * Empties the container but leaves its classes and data attributes. The flag is set first, so
   * that a result arriving during the teardown draws nothing.
   */
  destroy(): void {
    this.isDestroyed = true;
    this.query.destroy();
    this.container.replaceChildren();
  }

  /**
   * Replaces the card as a whole, so nothing may hold on to its elements between two calls. The
   * settings button is there only when the owner gave a callback to store changes.
   */
  private render(): void {
    const { config, diagnostic, options } = this;
    const { onConfigChange } = options;
    const isRow = config.layout.metricFlow === "horizontal";
    const card = buildElement(
      "div",
      { class: `quimbel-aggregate-card${isRow ? " quimbel-aggregate-card--horizontal" : ""}` },
      diagnostic ? createDiagnostic(diagnostic) : this.createMetrics(),
      onConfigChange &&
        buildElement("button", {
          type: "button",
          class: "quimbel-aggregate-settings-btn nodrag",
          "data-tooltip": "Aggregate settings",
          "aria-label": "Aggregate settings",
          text: "...",
          onClick: (event) => {
            // Keeps the click from the handlers of the elements around the card.
            event.stopPropagation();
            void this.openSettings(onConfigChange);
          },
        }),
    );
    // Only the host kind "canvas" lets the card fill its host. A "canvas-preview" is sized by its
    // content, as in a note.
    Object.assign(card.style, sizeOf(config, options.hostKind === "canvas"), lookOf(config.style), {
      padding: `${config.layout.padding}px`,
    });
    this.container.replaceChildren(card);
  }

  /**
   * The card may be updated while the dialog is open, so the answer isn't taken as it is. It is
   * merged with the present configuration, with the one that the dialog started from as their
   * common base.
   */
  private async openSettings(onConfigChange: (config: AggregateWidgetConfig) => void): Promise<void> {
    const seen = this.config;
    // The vault goes in as a function, so the dialog gets the data layer of the moment when it
    // asks.
    const chosen = await openAggregateSettingsDialog(seen, () => this.workspaceScope.dataLayer);
    // Cancelled, or the card is gone: nothing is drawn and nothing is stored.
    if (!chosen || this.isDestroyed) return;
    const next = normalizeAggregateWidget(withLaterChanges(seen, chosen, this.config));
    // First the card: its owner may answer with an update of its own.
    this.update(next);
    onConfigChange(next);
  }

  private createMetrics(): HTMLElement {
    const { config } = this;
    const { gap, wrap, metricFlow } = config.layout;
    // Works the figures out again from the rows on each draw; no result is cached between draws.
    const values = aggregateMetricValues(this.rows, config, {
      readValue: readProperty,
      aggregateValues: (fn, numbers) => reduceAggregate(fn, numbers),
    });
    const metrics = buildElement(
      "div",
      { class: "quimbel-aggregate-metrics" },
      values.length > 0
        ? values.map((value) => this.createMetric(value))
        : buildElement("div", { class: "quimbel-aggregate-empty", text: "No figures yet" }),
    );
    Object.assign(metrics.style, {
      gap: `${gap}px`,
      flexDirection: metricFlow === "horizontal" ? "row" : "column",
      flexWrap: wrap ? "wrap" : "nowrap",
    });
    return metrics;
  }

  private createMetric({ label, display }: AggregateMetricValue): HTMLElement {
    const { layout, labelStyle, valueStyle } = this.config;
    const name = buildElement("span", { class: "quimbel-aggregate-label", text: label || "Figure" });
    const value = buildElement("span", { class: "quimbel-aggregate-value", text: display });
    Object.assign(name.style, textLook(labelStyle, DEFAULT_AGGREGATE_LABEL_STYLE, "var(--color-text-muted)"));
    Object.assign(value.style, textLook(valueStyle, DEFAULT_AGGREGATE_VALUE_STYLE, "var(--color-text)"));
    const metric = buildElement(
      "div",
      { class: `quimbel-aggregate-metric quimbel-aggregate-metric--label-${layout.labelPosition}` },
      name,
      value,
    );
    // In a row of fixed width the figures start at 140px and share what is left: three of them in
    // 600px of free room, with no gap, get 200px each. Otherwise each keeps the width of its
    // content. A card that merely fills its canvas node has no width of its own and counts as the
    // second case.
    metric.style.flex = layout.metricFlow === "horizontal" && layout.width !== null ? "1 1 140px" : "0 0 auto";
    return metric;
  }
}

/**
 * A formula is worked out for the row with the definitions of this moment. Other values come from
 * the note's custom properties, then from the fields of the row itself. The `??` passes on only
 * for null or undefined, so a custom 0 or empty text stands.
 */
function readProperty(row: SearchResultRow, key: string): unknown {
  const definitions = currentPropertyDefinitions();
  const definition = valueNamed(definitions, key);
  if (isFormulaProperty(definition)) return computeCalculatedValue(row, definition, key, definitions).value;
  return valueNamed(row.custom, key) ?? ownValue(row as unknown as Readonly<Record<string, unknown>>, key);
}

function createDiagnostic({ severity, message }: AggregateDiagnostic): HTMLElement {
  const isError = severity === "error";
  return buildElement(
    "div",
    {
      class: "quimbel-aggregate-diagnostic",
      role: isError ? "alert" : "status",
      "aria-live": isError ? "assertive" : "polite",
    },
    buildElement("strong", { text: isError ? "Query error" : "Query warning" }),
    ` ${message || "The aggregate query could not be evaluated."}`,
  );
}

/** On a canvas, a card without a size of its own is as large as its node, which people resize by its corners. */
function sizeOf({ layout }: AggregateWidgetConfig, fillsHost: boolean): Partial<CSSStyleDeclaration> {
  const natural = fillsHost ? "100%" : "fit-content";
  // Only null means "not set"; a size of 0 becomes "0px". The empty fallback leaves the limit out
  // of the inline style.
  const pixels = (value: number | null, fallback: string) => (value === null ? fallback : `${value}px`);
  return {
    width: pixels(layout.width, natural),
    height: pixels(layout.height, natural),
    minWidth: pixels(layout.minWidth, ""),
    maxWidth: pixels(layout.maxWidth, "100%"),
    minHeight: pixels(layout.minHeight, ""),
    maxHeight: pixels(layout.maxHeight, ""),
  };
}

const CLEAR = "rgba(255, 255, 255, 0)";
const SHADOWS: Readonly<Record<AggregateStyle["shadow"], string>> = {
  medium: "0 12px 30px rgba(15, 23, 42, 0.16)",
  soft: "0 6px 18px rgba(15, 23, 42, 0.10)",
  none: "none",
};

/**
 * With the border off, a transparent one of 1px still takes its room, so switching a 1px border on
 * or off doesn't shift the content.
 */
function lookOf(style: AggregateStyle): Partial<CSSStyleDeclaration> {
  const color = ownOrTheme(style.backgroundColor, DEFAULT_AGGREGATE_STYLE.backgroundColor, "var(--color-surface)");
  // The names tell where the colour is: "fade-top" has it at the top and clears towards the
  // bottom, while "fade-both" has it in the middle and clears towards both edges.
  const backgrounds: Readonly<Record<AggregateStyle["backgroundEffect"], string>> = {
    "fade-top": `linear-gradient(to bottom, ${color}, ${CLEAR})`,
    "fade-bottom": `linear-gradient(to top, ${color}, ${CLEAR})`,
    "fade-both": `linear-gradient(to bottom, ${CLEAR}, ${color}, ${CLEAR})`,
    solid: color,
  };
  return {
    borderRadius: `${style.radius}px`,
    background: backgrounds[style.backgroundEffect],
    border: style.border ? `${style.borderWidth}px solid ${style.borderColor}` : "1px solid transparent",
    boxShadow: SHADOWS[style.shadow],
  };
}

/**
 * The font family is left out unless it is set, so the text otherwise inherits the font around it.
 */
function textLook(style: AggregateTextStyle, usual: AggregateTextStyle, themeColor: string) {
  return {
    fontSize: `${style.fontSize}px`,
    fontWeight: String(style.fontWeight),
    color: ownOrTheme(style.color, usual.color, themeColor),
    ...(style.fontFamily && { fontFamily: style.fontFamily }),
  };
}

/** A colour that nobody has chosen follows the theme: dark text on white would glare at night. */
function ownOrTheme(color: string, usual: string, themeColor: string): string {
  // The default counts as "not chosen", even if somebody picked that very colour. Only `color` is
  // lowercased, so `usual` has to be in lower case for the two to match.
  return color.toLowerCase() === usual ? themeColor : color;
}
