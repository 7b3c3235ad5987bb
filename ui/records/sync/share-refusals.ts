/**
 * Gives each reason for which a shared folder keeps a file back a short text and a flag that tells
 * a wanted refusal from one that leaves somebody without the file. The table holds data alone, and
 * its keys are the reasons themselves: `satisfies` checks the shape of each entry, while the keys
 * stay literal for the type derived from them. Texts aren't unique, as "malformed-note" and
 * "unreadable" both say "can’t be read", so a reason has to be carried by its key and can't be
 * found again from its text.
 */
interface ShareRefusalKind {
  /** In a few words, behind the name of such a file. */
  readonly text: string;
  /** Whoever has the file wants it so. All others miss somebody. */
  readonly isWanted: boolean;
}

/** Why files of a shared folder don't go to other people. */
export const SHARE_REFUSALS = {
  "private-note": { text: "private", isWanted: true },
  "private-asset": { text: "belongs to a private note", isWanted: true },
  "personal-inbox": { text: "in your Inbox", isWanted: true },
  withdrawn: { text: "its owner has made it private", isWanted: true },
  "of-another-share": { text: "in a folder that you share with others", isWanted: true },
  "deleted-folder": { text: "in a folder that you have deleted for everyone", isWanted: true },
  "kept-here": { text: "named by .quimbelignore", isWanted: true },
  "sidecar-owner-unavailable": { text: "its note isn’t shared", isWanted: true },
  "invalid-collaborative-links": { text: "leads to notes that aren’t shared", isWanted: true },
  "conflict-report": { text: "only tells of a conflict", isWanted: true },
  "outside-share-root": { text: "not in the shared folder", isWanted: true },
  // It gets one on its way.
  "missing-note-identity": { text: "is still to get an id", isWanted: true },
  "unfinished-header": { text: "the end of its header is missing (---)", isWanted: false },
  "duplicate-note-identity": { text: "another note has the same id", isWanted: false },
  "note-identity-changed": { text: "its id has changed", isWanted: false },
  "malformed-note": { text: "can’t be read", isWanted: false },
  unreadable: { text: "can’t be read", isWanted: false },
  undecided: { text: "a note that can’t be read may show it", isWanted: false },
  "out-of-scope-target": { text: "shows a note that isn’t shared", isWanted: false },
  "private-sidecar-target": { text: "shows a private note", isWanted: false },
  "unsafe-asset": { text: "shows a file that isn’t shared", isWanted: false },
  "unsafe-url": { text: "has a link that could start something", isWanted: false },
  "unsafe-cache": { text: "remembers words of a note that isn’t shared", isWanted: false },
  malformed: { text: "can’t be read", isWanted: false },
  "invalid-ink": { text: "can’t be read", isWanted: false },
  "sidecar-too-large": { text: "too large", isWanted: false },
  oversized: { text: "too large", isWanted: false },
  "mime-mismatch": { text: "isn’t what its name says", isWanted: false },
  "unsupported-type": { text: "a kind of file that isn’t shared", isWanted: false },
  "invalid-path": { text: "a name that isn’t shared", isWanted: false },
  "unshareable-content": { text: "programs and settings aren’t shared", isWanted: false },
} as const satisfies Record<string, ShareRefusalKind>;

/**
 * Follows the table: a new entry there is a new member here, and a renamed key stops compiling
 * wherever the old one is still written as this type. With a plain `Record<string, …>` annotation
 * on the table this would be `string`, and a misspelled reason would pass.
 */
export type ShareRefusal = keyof typeof SHARE_REFUSALS;
