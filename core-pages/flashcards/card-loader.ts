import {
  type FlashcardContext,
  parseConjugation,
  parseFlashcardContexts,
} from "../../ui/editor/flashcards/card-sections";
import { textOf } from "../../ui/editor/flashcards/meanings";
import type { Conjugation } from "../../ui/records/ai/translation";
import type { NoteRecord } from "../../ui/vault/data-layer/operations/notes";

/** A card with all that is shown of it. */
export interface StudyCard {
  readonly noteId: string;
  readonly title: string;
  readonly front: string;
  readonly back: string;
  readonly language: string;
  readonly isPrivate: boolean;
  readonly contexts: readonly FlashcardContext[];
  readonly conjugation: Conjugation | null;
  /** What its next date is worked out from. */
  readonly frontmatter: NoteRecord["frontmatter"];
}

export interface CardLoaderPorts {
  get(noteId: string): Promise<NoteRecord | null>;
}

interface Loading {
  readonly card: Promise<StudyCard | null>;
  /** Undefined until it is there, null when there is no such card any more. */
  ready: StudyCard | null | undefined;
}

/** Reads the cards of a session ahead of their questions. */
export class CardLoader {
  private readonly loading = new Map<number, Loading>();

  constructor(
    private readonly queue: readonly { readonly id: string }[],
    private readonly ports: CardLoaderPorts,
  ) {}

  /** The card of a question if it is there already, so that it can stand in the very next frame. */
  ready(position: number): StudyCard | null | undefined {
    return this.loading.get(position)?.ready;
  }

  load(position: number): Promise<StudyCard | null> {
    const known = this.loading.get(position);
    if (known) return known.card;
    const entry: Loading = {
      card: this.read(this.queue[position]!.id).then((card) => (entry.ready = card)),
      ready: undefined,
    };
    this.loading.set(position, entry);
    return entry.card;
  }

  /** Lets go of what was asked and reads what comes next. */
  prefetchFrom(position: number, count: number): void {
    for (const known of this.loading.keys()) if (known < position) this.loading.delete(known);
    for (let next = position; next < Math.min(position + count, this.queue.length); next++) void this.load(next);
  }

  /** A card was changed: what was read of it ahead is old. */
  forget(cardId: string): void {
    for (const position of this.loading.keys()) if (this.queue[position]!.id === cardId) this.loading.delete(position);
  }

  private async read(id: string): Promise<StudyCard | null> {
    try {
      const note = await this.ports.get(id);
      return note?.type === "flashcard" ? studyCard(note) : null;
    } catch (error) {
      console.warn("A flashcard could not be read:", id, error);
      return null;
    }
  }
}

export function studyCard(note: NoteRecord): StudyCard {
  const { id, title = "", content, frontmatter } = note;
  return {
    noteId: id,
    title,
    front: textOf(frontmatter["front"]) || title,
    back: textOf(frontmatter["back"]),
    language: textOf(frontmatter["language"]),
    isPrivate: note.private,
    contexts: parseFlashcardContexts(content),
    conjugation: parseConjugation(content),
    frontmatter,
  };
}
