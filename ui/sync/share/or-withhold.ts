import { ShareAdmissionError } from "../../vault/fs/share-admission";
import { WithheldError } from "../engine/remote";

/** Tells an engine that a file has to stay here, if that is why it wasn't published. All else may pass. */
export async function orWithhold(publication: Promise<unknown>): Promise<void> {
  try {
    await publication;
  } catch (error) {
    throw error instanceof ShareAdmissionError ? new WithheldError(error.code) : error;
  }
}
