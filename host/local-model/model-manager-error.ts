/**
 * Maps each failure code to one fixed message; the error accepts only these codes and keeps its
 * code for callers.
 */
const MESSAGES = {
  "no-fit": "This device does not have enough memory for this model.",
  "not-installed": "This model is not installed.",
  "insufficient-storage": "There is not enough free disk space.",
} as const;

export class ModelManagerError extends Error {
  override readonly name = "ModelManagerError";

  constructor(readonly code: keyof typeof MESSAGES) {
    super(MESSAGES[code]);
  }
}
