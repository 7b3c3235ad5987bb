export interface UpcomingReminder {
  readonly noteId: string;
  /** When it is due, in milliseconds since the epoch. */
  readonly at: number;
  readonly title: string;
  readonly body: string;
  readonly alarm?: boolean;
}

/** What the host needs to know to notify while the window sleeps. Each plan replaces the one before. */
export interface ReminderNotificationPlan {
  /** Note ids of the reminders that are due and already shown in the window. */
  readonly due: readonly string[];
  readonly upcoming: readonly UpcomingReminder[];
}
