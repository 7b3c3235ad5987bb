/*
 * Builds the card of one provider: the state of its connection, the buttons to sign in or
 * disconnect, and the calendars that can be imported. `buildProviderCard` picks the provider's
 * records from the snapshot and goes on to the connection only if the server offers the provider.
 * Sign-in, disconnecting and refreshing go through `run`; ticks and colours go through `edit` as
 * changes to `selectedCalendars`. That list holds the whole choice: a calendar is imported if it
 * has an entry there, and its chosen colour is part of that entry.
 */
import type { CalendarProvider } from "../../../shared/calendar/constants";
import {
  type CalendarProviderConnection,
  type CalendarSelectedCalendar,
  calendarSortKey,
  type ProviderCalendar,
} from "../../../shared/calendar/service-records";
import { compareText } from "../../../shared/json/values";
import { momentText } from "../../../ui/calendar/views/labels";
import { COLOR_PRESETS, enhanceColorInput } from "../../../ui/editor/properties/color-picker";
import { buildElement } from "../../../ui/kit/build-element";
import { createButton } from "../../../ui/kit/controls";
import { createSettingsSection } from "../../../ui/kit/settings/controls";
import { normalizeHexColor } from "../../../ui/note/properties/color";
import { formatDatePattern } from "../../../ui/records/search/date-display";
import type { CalendarSectionParts } from "./contracts";
import { connectionPill, failureText, healthPill, PROVIDER_NAMES, pill } from "./texts";

const CONNECTED = "Connect your account once, then choose its calendars below.";

/**
 * Stands in where the snapshot has no connection for the provider, with the four fields that
 * `buildConnection` reads, so that nothing further down has to deal with a missing record.
 */
const NOT_CONNECTED = { state: "not-connected", connectedAt: null, lastSuccessAt: null, error: null } as const;

/** One provider: the connection, and which of its calendars are imported. */
export function buildProviderCard(section: CalendarSectionParts, provider: CalendarProvider): HTMLElement {
  const { snapshot } = section;
  const name = PROVIDER_NAMES[provider];
  // Undefined if the server doesn't name the provider at all. That is shown as “Not configured by
  // server”, and the hint's test id ends in “unavailable”.
  const availability = snapshot.capabilities.find((capability) => capability.provider === provider)?.availability;
  const connection = snapshot.connections.find((known) => known.provider === provider) ?? NOT_CONNECTED;
  // For any other value the card leaves out buttons and calendars, even if there is a connection;
  // only the pill still tells its state.
  const isAvailable = availability === "available";
  const card = createSettingsSection(
    name,
    buildElement(
      "div",
      { class: "settings-row" },
      buildElement("span", { text: "Read-only calendar access. Quimbel cannot edit provider events." }),
      buildElement(
        "span",
        { class: "calendar-pills" },
        connectionPill(connection.state),
        !isAvailable && pill(availability === "disabled" ? "Provider disabled" : "Not configured by server", "warning"),
      ),
    ),
    ...(isAvailable
      ? buildConnection(section, provider, connection)
      : [
          buildElement("p", {
            class: "settings-hint",
            "data-testid": `calendar-capability-${provider}-${availability ?? "unavailable"}`,
            text: "Your account server doesn't offer these calendars. Whoever runs it can set them up.",
          }),
        ]),
  );
  card.dataset.testid = `calendar-provider-${provider}`;
  return card;
}

type Connection = Pick<CalendarProviderConnection, "state" | "connectedAt" | "lastSuccessAt" | "error">;

function buildConnection(
  section: CalendarSectionParts,
  provider: CalendarProvider,
  { state, connectedAt, lastSuccessAt, error }: Connection,
): HTMLElement[] {
  // Undefined and empty differ: without an entry no list is drawn, whereas an empty one gives a
  // list that says there are no readable calendars.
  const calendars = section.snapshot.calendars.get(provider);
  // An error of the connection comes first. Without one, the state that asks for a new sign-in
  // serves as the code itself, so that there is advice in that case too.
  const guidance = error ?? (state === "reauthorization-required" ? { code: state } : null);
  const facts = [
    // A day in any case: "Connected on 23:22" would be no sentence.
    ...(connectedAt ? [`Connected on ${formatDatePattern(new Date(connectedAt), "D MMM YYYY")}`] : []),
    `Last synced ${momentText(lastSuccessAt)}`,
  ];
  return [
    ...(state === "connected" ? [buildElement("p", { class: "settings-hint", text: CONNECTED })] : []),
    buildElement("div", { class: "settings-buttons" }, buildActions(section, provider, state)),
    ...(guidance
      ? [
          buildElement("p", {
            class: "settings-status calendar-warning",
            "data-testid": `calendar-connection-guidance-${provider}`,
            text: failureText(guidance),
          }),
        ]
      : []),
    // What couldn't be listed may still be there.
    ...(state === "connected" && calendars ? [buildCalendarList(section, provider, calendars)] : []),
    ...(state === "not-connected"
      ? []
      : [
          buildElement("p", {
            class: "settings-hint",
            text: facts.join(" · "),
          }),
        ]),
  ];
}

/**
 * Without a connection there is only “Connect”. Every other state gets “Sign in again” and
 * “Disconnect”, so that a connection that has stopped working can still be removed.
 */
function buildActions(
  { manager, coordinator, work, isLocked, run, focus, confirm }: CalendarSectionParts,
  provider: CalendarProvider,
  state: CalendarProviderConnection["state"],
): HTMLElement[] {
  const name = PROVIDER_NAMES[provider];
  // Signing in again runs as “connect” as well, so this covers both. The provider is compared too,
  // or the other cards would claim to be connecting.
  const isConnecting = work?.kind === "connect" && work.provider === provider;
  const done = `${name} connection updated.`;
  if (state === "not-connected") {
    const connect = async () => {
      const texts = { begun: `Connecting ${name}…`, done };
      // `coordinator` may be null, but then the button is disabled, which is what the `!` relies
      // on. Whoever changes the condition for `disabled` has to keep that; the same goes for
      // signing in again.
      await run({ kind: "connect", provider }, texts, () => coordinator!.connect(provider));
      // The next thing to do is to choose among the calendars.
      focus(selectTestId(provider, 0));
    };
    return [
      createButton({
        label: isConnecting ? "Connecting…" : "Connect",
        kind: "primary",
        disabled: isLocked || !coordinator,
        onClick: () => void connect(),
        attributes: { "data-testid": `calendar-connect-${provider}` },
      }),
    ];
  }
  const reauthorize = () =>
    run({ kind: "connect", provider }, { begun: `Signing in to ${name} again…`, done }, () =>
      coordinator!.reauthorize(provider),
    );
  const disconnect = async () => {
    const isWanted = await confirm({
      heading: `Disconnect ${name}?`,
      message: "All your vaults stop importing its events. Those that are there stay.",
      confirmText: "Disconnect account",
      danger: true,
    });
    if (!isWanted) return;
    const texts = { begun: `Disconnecting ${name}…`, done: `${name} disconnected. Its events stay here.` };
    await run({ kind: "disconnect", provider }, texts, () => manager.disconnect(provider));
  };
  return [
    createButton({
      label: isConnecting ? "Signing in…" : "Sign in again",
      disabled: isLocked || !coordinator,
      onClick: () => void reauthorize(),
      attributes: { "data-testid": `calendar-reauthorize-${provider}` },
    }),
    createButton({
      label: "Disconnect",
      kind: "danger",
      disabled: isLocked,
      onClick: () => void disconnect(),
      attributes: { "data-testid": `calendar-disconnect-${provider}` },
    }),
  ];
}

/**
 * Lists what the provider has, followed by selected calendars that it no longer has. With a and b
 * selected and b and c listed, the rows are b, c and then a. Without that last row, a would stay
 * in the settings with no way to take it out.
 */
function buildCalendarList(
  section: CalendarSectionParts,
  provider: CalendarProvider,
  calendars: readonly ProviderCalendar[],
): HTMLElement {
  // Ids are enough here, since all these calendars are the provider's own; the filter checks the
  // provider of each selection itself.
  const known = new Set(calendars.map(({ calendarId }) => calendarId));
  const missing = section.snapshot.settings.selectedCalendars.filter(
    (selected) => selected.provider === provider && !known.has(selected.calendarId),
  );
  return buildElement(
    "div",
    {
      class: "calendar-list",
      role: "group",
      "aria-label": "Calendars to import",
      "data-testid": `calendar-list-${provider}`,
    },
    buildElement("strong", { text: "Calendars to import" }),
    calendars.length === 0 &&
      buildElement("p", { class: "settings-hint", text: "No readable calendars are available for this account." }),
    calendars.map((calendar, position) => buildCalendar(section, calendar, position)),
    missing.map((selected, position) => buildMissing(section, selected, position)),
  );
}

/**
 * Used for the checkbox and for the focus after connecting, which have to agree. Position 0 is the
 * first listed calendar; if none is listed, there is nothing to go on at.
 */
function selectTestId(provider: CalendarProvider, position: number): string {
  return `calendar-select-${provider}-${position}`;
}

function buildCalendar(section: CalendarSectionParts, calendar: ProviderCalendar, position: number): HTMLElement {
  const { snapshot, isLocked, edit } = section;
  const { provider, calendarId, label } = calendar;
  // Compares the provider as well as the id, since an id says nothing about which provider it
  // belongs to.
  const isThis = (other: { provider: string; calendarId: string }) =>
    other.provider === provider && other.calendarId === calendarId;
  const selected = snapshot.settings.selectedCalendars.find(isThis);
  const health = snapshot.calendarHealth.find(isThis);
  // This colour is shown and also saved with a tick. From then on it belongs to the selection, and
  // a palette colour no longer shifts when the calendar moves to another position in the list.
  const color = selected?.color ?? usualColor(calendar, position);
  const select = checkbox(`Import ${label}`, selectTestId(provider, position), selected !== undefined, {
    isLocked,
    // The old entry is taken out in either case, so a calendar can't be in the list twice.
    // Unticking drops its colour along with it: a later tick starts from the usual colour again.
    onTick: (isWanted) =>
      edit((settings) => ({
        ...settings,
        selectedCalendars: withCalendar(
          settings.selectedCalendars.filter((other) => !isThis(other)),
          isWanted ? { provider, calendarId, color } : null,
        ),
      })),
  });
  // Facts that don't apply are false or empty and are filtered out before joining, so that no
  // stray “ · ” remains. A primary calendar without a time zone that can be written to shows just
  // “Primary”.
  const facts = [calendar.primary && "Primary", calendar.timezone, calendar.readOnly && "Provider read-only"];
  return buildElement(
    "div",
    { class: "calendar-list-item" },
    select,
    buildElement(
      "span",
      { class: "calendar-list-name" },
      buildElement("span", { text: label }),
      buildElement("span", { class: "settings-hint", text: facts.filter(Boolean).join(" · ") }),
      selected &&
        health?.error &&
        buildElement("span", {
          class: "calendar-warning",
          text:
            health.error.code === "calendar_access_removed"
              ? `${PROVIDER_NAMES[provider]} could list this calendar but could not read its events. Refresh after reconnecting, or select another calendar.`
              : failureText(health.error),
        }),
    ),
    selected ? healthPill(health) : pill("Not imported"),
    buildRefresh(section, calendar, position, selected !== undefined),
    buildColor(section, calendar, position, { color, isSelected: selected !== undefined, isThis }),
  );
}

/**
 * Can be pressed only for a selected calendar. The running work is matched by provider and id, so
 * that just the one row says “Refreshing…”.
 */
function buildRefresh(
  { manager, work, isLocked, run }: CalendarSectionParts,
  { provider, calendarId, label }: ProviderCalendar,
  position: number,
  isSelected: boolean,
): HTMLElement {
  const isRunning = work?.kind === "refresh-calendar" && work.provider === provider && work.calendarId === calendarId;
  const name = PROVIDER_NAMES[provider];
  const texts = {
    begun: `Requesting ${name} calendar refresh…`,
    done: `${name} calendar refresh accepted.`,
  };
  return createButton({
    label: isRunning ? "Refreshing…" : "Refresh",
    small: true,
    disabled: isLocked || !isSelected,
    onClick: () =>
      void run({ kind: "refresh-calendar", provider, calendarId }, texts, () =>
        manager.refreshCalendar(provider, calendarId),
      ),
    attributes: { "data-testid": `calendar-refresh-${provider}-${position}`, "aria-label": `Refresh ${label}` },
  });
}

interface CalendarColor {
  readonly color: string;
  readonly isSelected: boolean;
  readonly isThis: (calendar: CalendarSelectedCalendar) => boolean;
}

/**
 * The colour is stored in the calendar's selection, so there is nowhere to put it for one that
 * isn't imported; that is why the input is disabled until then.
 */
function buildColor(
  { isLocked, edit }: CalendarSectionParts,
  { provider, label }: ProviderCalendar,
  position: number,
  { color: value, isSelected, isThis }: CalendarColor,
): HTMLElement {
  const input = buildElement("input", {
    type: "color",
    class: "settings-color-input",
    disabled: isLocked || !isSelected,
    "aria-label": `Colour for ${label}`,
    "data-tooltip": isSelected
      ? `Choose the colour used for ${label} events`
      : `Import ${label} to choose its event colour`,
    "data-testid": `calendar-color-${provider}-${position}`,
    onChange: () => {
      const color = normalizeHexColor(input.value);
      // A value that can't be normalized is dropped, and the settings keep the colour they have.
      if (!color) return;
      // Replaces the colour in place. The order needs no new sorting, as no entry comes or goes.
      // Had the calendar been taken out meanwhile, nothing would match and the list would keep its
      // entries.
      edit((settings) => ({
        ...settings,
        selectedCalendars: settings.selectedCalendars.map((other) => (isThis(other) ? { ...other, color } : other)),
      }));
    },
  });
  // A colour input turns text that isn't a valid colour into black, so the value is normalized
  // first and replaced by a palette colour if that fails.
  input.value = normalizeHexColor(value) ?? paletteColor(position);
  enhanceColorInput(input);
  return input;
}

/**
 * A row for a selection without a listed calendar. There is no label to show and nothing to
 * refresh or colour; all that can be done is to untick it, which removes the entry.
 */
function buildMissing(
  { isLocked, edit }: CalendarSectionParts,
  selected: CalendarSelectedCalendar,
  position: number,
): HTMLElement {
  const { provider } = selected;
  // Taken once from the selection of this drawing. The change may run on newer settings, whose
  // entries could be other objects, so they are compared by key and not by identity.
  const key = calendarSortKey(selected);
  return buildElement(
    "div",
    { class: "calendar-list-item", "data-testid": `calendar-unavailable-selection-${provider}-${position}` },
    checkbox(
      `Stop importing the ${PROVIDER_NAMES[provider]} calendar that is gone`,
      `calendar-select-${provider}-unavailable-${position}`,
      true,
      {
        isLocked,
        onTick: (isWanted) =>
          !isWanted &&
          edit((settings) => ({
            ...settings,
            selectedCalendars: settings.selectedCalendars.filter((other) => calendarSortKey(other) !== key),
          })),
      },
    ),
    buildElement(
      "span",
      { class: "calendar-list-name" },
      buildElement("span", { text: "Previously selected calendar" }),
      buildElement("span", {
        class: "settings-hint",
        text: "No longer available from this account. Uncheck it before selecting a replacement.",
      }),
    ),
    pill("Unavailable", "warning"),
  );
}

/** Shows what is saved, also after a press: the section is drawn anew once that has changed. */
function checkbox(
  label: string,
  testId: string,
  isTicked: boolean,
  { isLocked, onTick }: { readonly isLocked: boolean; readonly onTick: (isWanted: boolean) => void },
): HTMLInputElement {
  const input = buildElement("input", {
    type: "checkbox",
    disabled: isLocked,
    "aria-label": label,
    "data-testid": testId,
    onChange: () => {
      // The wish has to be read before the box is put back. A ticked box that is pressed has
      // `checked` false, so `isWanted` is false; then the box is ticked again and `onTick(false)`
      // asks for the change. Setting `checked` from code fires no change event, so this doesn't
      // call itself.
      const isWanted = input.checked;
      input.checked = isTicked;
      onTick(isWanted);
    },
  });
  input.checked = isTicked;
  return input;
}

/**
 * Keeps the selection in the order of its sort keys, whatever the order of the ticks: adding a to
 * b and c gives a, b, c. The same choice thus gives the same list. `toSorted` returns a new array
 * and leaves the settings handed in as they were. With null nothing is added, which is how a
 * calendar is taken out.
 */
function withCalendar(
  calendars: readonly CalendarSelectedCalendar[],
  added: CalendarSelectedCalendar | null,
): readonly CalendarSelectedCalendar[] {
  const all = added ? [...calendars, added] : calendars;
  return all.toSorted((a, b) => compareText(calendarSortKey(a), calendarSortKey(b)));
}

/**
 * The provider's own colour, or one by position if that is missing or can't be normalized.
 * `position` has to be the index in the provider's full list, or the same calendar would get
 * different colours in different cards.
 */
export function usualColor({ color }: Pick<ProviderCalendar, "color">, position: number): string {
  return normalizeHexColor(color ?? "") ?? paletteColor(position);
}

/**
 * Starts over after the last preset: if there were 8, position 10 would get the third one, at
 * index 2. The `!` relies on there being at least one preset.
 */
function paletteColor(position: number): string {
  return COLOR_PRESETS[position % COLOR_PRESETS.length]![1];
}
