/** Note sessions whose input is held up. */
export interface PausedNoteSessions {
  flush(): Promise<void>;
  resume(): void | Promise<void>;
}

/** What has to come to rest before the application quits. */
export interface QuitParticipants {
  pauseNoteSessionInput(): PausedNoteSessions;
  /** `null` before sync was set up. */
  readonly sync: {
    suspendForAppBackground(): Promise<void>;
    resumeFromAppBackground(): Promise<void>;
    flushLiveDocs(): Promise<void>;
    stop(): Promise<void>;
  } | null;
  /** `null` while no vault is open. */
  readonly dataLayer: { shutdown(): Promise<void>; resumeFromAppBackground(): Promise<void> } | null;
}

/**
 * Brings everything that was typed to disk before the host quits. When a step fails, work goes on as before and the
 * host doesn't quit.
 */
export async function prepareDesktopQuit(load: () => Promise<QuitParticipants>): Promise<void> {
  const { pauseNoteSessionInput, sync, dataLayer } = await load();
  const notes = pauseNoteSessionInput();
  try {
    await sync?.suspendForAppBackground();
    await notes.flush();
    await sync?.flushLiveDocs();
    await dataLayer?.shutdown();
    await sync?.stop();
  } catch (error) {
    await notes.resume();
    await Promise.allSettled([dataLayer?.resumeFromAppBackground(), sync?.resumeFromAppBackground()]);
    throw error;
  }
}
