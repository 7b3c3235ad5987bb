export interface Mail {
  readonly to: string;
  readonly subject: string;
  readonly text: string;
}

/** Takes an e-mail on its way. What becomes of it is the post's matter, and nobody waits for it. */
export type SendMail = (mail: Mail) => void;

export function verificationMail(to: string, address: string, token: string): Mail {
  return {
    to,
    subject: "Confirm your Quimbel account",
    text: `Somebody, hopefully you, has made a Quimbel account with this address.

If it was you, open this page within a day to confirm it:
${address}/verify?token=${token}

If it wasn't you, there is nothing to do.
`,
  };
}

/** Whoever waits to be let in was told that this would come. */
export function admissionMail(to: string): Mail {
  return {
    to,
    subject: "Your Quimbel account can sync now",
    text: `Your Quimbel account has been let in.

Open Quimbel, and choose or create a vault under Settings, Sync.
`,
  };
}

/** Says neither which folder it is nor anything else of what the owner wrote: that is sealed. */
export function invitationMail(to: string, address: string, owner: string): Mail {
  return {
    to,
    subject: "A folder is shared with you in Quimbel",
    text: `${owner} shares a folder with you in Quimbel.

Open Quimbel and sign in with this e-mail address. You find the invitation under Settings, Sharing. If you have no account yet, make one with this address first. This is the server:
${address}

If you don't know who this is, there is nothing to do.
`,
  };
}

export function resetMail(to: string, address: string, token: string): Mail {
  return {
    to,
    subject: "Choose a new password for Quimbel",
    text: `Somebody, hopefully you, wants to choose a new password for your Quimbel account.

Copy this link, and paste it in Quimbel within an hour, under "Forgot password?":
${address}/reset#${token}

All your devices will be signed out. If it wasn't you, there is nothing to do: your password stays as it is.
`,
  };
}
