/** Unsaved handwriting can't be stored or read. */
export class InkRecoveryError extends Error {
  override readonly name = "InkRecoveryError";

  constructor(
    /** "capacity": it is larger than what this device keeps of a page. */
    readonly code: "capacity" | "corrupt",
    message = code === "capacity" ? "There is too much unsaved ink." : "The unsaved ink is damaged.",
  ) {
    super(message);
  }
}
