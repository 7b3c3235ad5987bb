/*
 * Gives the wording for each role an invitee can have.
 */
import type { InviteeRole } from "../../../shared/account/share-records";

export const ROLES = { editor: "Can edit", viewer: "Can view" } as const satisfies Record<InviteeRole, string>;
