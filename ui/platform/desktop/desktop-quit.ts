/** Note sessions whose input is held up. */
export interface PausedNoteSessions {
  flush(): Promise<void>;
  resume(): void | Promise<void>;
}

/** What has to come to rest before the application quits. */
export interface QuitParticipants {
  pauseNoteSessionInput(): PausedNoteSessions;
  /** Whether something would be lost that nobody can save, as words in a dialog: only the person can decide that. */
  isBusy(): boolean;
  /** `null` before sync was set up. */
  readonly sync: {
    suspendForAppBackground(): Promise<void>;
    resumeFromAppBackground(): Promise<void>;
    flushLiveDocs(): Promise<void>;
    stop(): Promise<void>;
  } | null;
  /** `null` while no vault is open. */
  readonly dataLayer: { suspendForAppBackground(): Promise<void>; resumeFromAppBackground(): Promise<void> } | null;
  /** Gets the next start ready. Nothing changes any more by then, and nothing waits for it for long. */
  prepareNextStart(): Promise<void>;
}

/**
 * Brings everything that was typed to disk before the host quits. When a step fails, or the last one comes after the
 * `deadline`, work goes on as before: the host has asked the person by then, who may have chosen to stay.
 */
export async function prepareDesktopQuit(load: () => Promise<QuitParticipants>, deadline: number): Promise<void> {
  const assertInTime = () => {
    if (Date.now() > deadline) throw new Error("The host no longer waits for this window.");
  };
  const { pauseNoteSessionInput, isBusy, sync, dataLayer, prepareNextStart } = await load();
  assertInTime();
  const notes = pauseNoteSessionInput();
  try {
    await sync?.suspendForAppBackground();
    await notes.flush();
    await sync?.flushLiveDocs();
    // It ends with the page. Until then it must be able to go on.
    await dataLayer?.suspendForAppBackground();
    assertInTime();
    if (isBusy()) throw new Error("Something is not finished that would be lost with the window.");
    await sync?.stop();
  } catch (error) {
    await notes.resume();
    await Promise.allSettled([dataLayer?.resumeFromAppBackground(), sync?.resumeFromAppBackground()]);
    throw error;
  }
  await prepareNextStart();
}
