/*
 * Ties each provider's name to the object that reads its calendars, so callers needn't tell them
 * apart.
 */
import type { CalendarProvider } from "../../../shared/calendar/constants";
import { googleCalendars } from "./google";
import { microsoftCalendars } from "./microsoft";
import type { CalendarProviderApi } from "./provider";

export const PROVIDER_APIS: Readonly<Record<CalendarProvider, CalendarProviderApi>> = {
  google: googleCalendars,
  microsoft: microsoftCalendars,
};
