let element: HTMLAudioElement | null = null;

/** Plays the other side's audio in a call. */
export const desktopAudio = {
  // On a desktop the system chooses the loudspeaker.
  start(): void {},
  speaker(_on: boolean): void {},

  remote(stream: MediaStream): void {
    if (!element) {
      element = document.createElement('audio');
      element.autoplay = true;
      element.hidden = true;
      document.body.append(element);
    }
    if (element.srcObject !== stream) element.srcObject = stream;
    element.play().catch(() => {});
  },

  stop(): void {
    if (!element) return;
    element.srcObject = null;
    element.remove();
    element = null;
  },
};

export const nativeAudio = desktopAudio;
