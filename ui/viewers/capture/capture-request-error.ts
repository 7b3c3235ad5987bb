/**
 * Pairs each code for refusing a capture with its sentence, and defines the error that carries
 * both. The codes are typed as the keys of the table, so a new reason for refusing needs an entry
 * here first.
 */
const MESSAGES = {
  "invalid-request": "The clip request is not an object.",
  "unsupported-version": "This web clipper version is not supported.",
  "invalid-id": "The clip request has an invalid identifier.",
  "invalid-mode": "The requested capture mode is not supported.",
  "invalid-timestamp": "The clip has an invalid capture time.",
  "invalid-url": "Only HTTP and HTTPS pages can be clipped.",
  "invalid-markdown": "The clip does not contain Markdown text.",
  "clip-too-large": "The clipped Markdown is larger than 2 MiB.",
  "invalid-recipe": "The recipe payload is not an object.",
  "recipe-too-large": "The recipe payload is larger than 256 KiB.",
  "empty-recipe": "The page did not contain any recipe ingredients or steps.",
} as const;

/** What came from outside can't be taken, with a sentence for the person. */
export class CaptureRequestError extends Error {
  override readonly name = "CaptureRequestError";

  /**
   * The code alone is enough: a message left out or undefined falls back to the table's sentence
   * for it.
   */
  constructor(
    readonly code: keyof typeof MESSAGES,
    message: string = MESSAGES[code],
  ) {
    super(message);
  }
}
