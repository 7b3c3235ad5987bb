const TONES_AT = [0, 0.25, 0.5];
const PITCH = 880;
const SILENT = 0.0001;
const LOUD = 0.3;

export interface TimerBeeper {
  /** Gets ready to sound. Only a press of the person allows it. */
  prime(): void;
  /** Sounds the end of a timer. False when there is nothing to sound with. */
  beep(): boolean;
  destroy(): void;
}

export function createTimerBeeper(
  AudioContextCtor: (new () => AudioContext) | undefined = globalThis.AudioContext,
): TimerBeeper {
  let context: AudioContext | null = null;
  // A context that was put to sleep with the computer has to be woken.
  const wake = (audio: AudioContext) => {
    if (audio.state !== "running") void audio.resume().catch(() => {});
  };
  const release = () => {
    void context?.close().catch(() => {});
    context = null;
  };
  return {
    prime() {
      if (!AudioContextCtor) return;
      try {
        context ??= new AudioContextCtor();
        wake(context);
      } catch {
        context = null;
      }
    },
    beep() {
      if (!context) return false;
      try {
        wake(context);
        for (const offset of TONES_AT) playTone(context, context.currentTime + offset);
        return true;
      } catch {
        return false;
      }
    },
    destroy: release,
  };
}

function playTone(context: AudioContext, start: number): void {
  const [oscillator, gain] = [context.createOscillator(), context.createGain()];
  oscillator.type = "sine";
  oscillator.frequency.value = PITCH;
  gain.gain.setValueAtTime(SILENT, start);
  gain.gain.exponentialRampToValueAtTime(LOUD, start + 0.01);
  gain.gain.exponentialRampToValueAtTime(SILENT, start + 0.18);
  oscillator.connect(gain).connect(context.destination);
  oscillator.start(start);
  oscillator.stop(start + 0.2);
}
