/**
 * Translates the reason code of a command that did nothing into a sentence the person can read.
 * The table is the one place where codes and wording meet, and several codes may lead to the same
 * sentence: the four that mean a step was overtaken share this constant, so their wording can't
 * drift apart. A code without an entry comes back as null, which tells the caller that there is
 * nothing to say.
 */
const OVERTAKEN = "That step no longer fits: it was changed since.";

/** Why a command did nothing. What the person sees anyway, or chose, has no sentence. */
const MESSAGES: Readonly<Record<string, string>> = {
  "read-only": "This note can only be read.",
  "read-only-or-not-heading": "Text can only be written below a heading.",
  "layout-read-only": "Positions can't be changed here.",
  "layout-write-failed": "The position could not be saved.",
  "source-not-admitted": "This note is too long for a mind map.",
  "stale-revision": "The note changed meanwhile. Try again.",
  "stale-heading": "The heading changed meanwhile. Try again.",
  "stale-preview": "Preview changed; try again.",
  "commit-failed": "The note could not be changed.",
  "history-group-failed": "The last edit could not be closed. Try again.",
  "layout-conflict": OVERTAKEN,
  "layout-postcondition": OVERTAKEN,
  "body-history-conflict": OVERTAKEN,
  "body-history-failed": OVERTAKEN,
  "invalid-target": "It can't go there.",
  "invalid-placement": "It can't go there.",
  "target-inside-source": "It can't go into itself.",
  "no-target": "It can't go any further that way.",
  "missing-heading": "The heading is no longer in the note.",
  "missing-source": "The heading is no longer in the note.",
  "invalid-level": "That move would place a heading below H6.",
  "max-depth": "That move would place a heading below H6.",
  "over-depth": "That move would place a heading below H6.",
  "columns-ownership-changed": "That would tear columns of the note apart.",
  "unclosed-fence": "A block of code in the note isn't closed. Close it first.",
  "unsupported-block": "This kind of text can't be moved on the map.",
  "multiline-block": "Text of several lines can't be changed this way.",
  "not-editable": "This text can only be changed in the note.",
  "not-text": "Only text can be changed this way.",
  "no-heading-above": "The first heading has nothing above it to belong to.",
  "empty-heading": "An empty heading can't become text.",
  "anchor-unavailable": "The note can't keep a place for this heading.",
  "anchor-missing": "The note can't keep a place for this heading.",
  "anchor-failed": "The note can't keep a place for this heading.",
  "confirmation-unavailable": "Nothing can be deleted here.",
};

/**
 * Looks the code up exactly as spelled, so a code that is renamed where it is raised must be
 * renamed in the table too, or its sentence is lost. For example "max-depth" gives the sentence
 * about H6, while "cancelled" has no entry and gives null.
 */
export function messageForReason(reason: string): string | null {
  return MESSAGES[reason] ?? null;
}
