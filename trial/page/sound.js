// The sound of a new message. It is made here, so that it comes at once.

const SECONDS = 0.25;

export function playSound() {
  const context = new AudioContext();
  const volume = new GainNode(context, { gain: 0.2 });
  volume.gain.exponentialRampToValueAtTime(0.001, context.currentTime + SECONDS);
  const tone = new OscillatorNode(context, { frequency: 880 });
  tone.connect(volume).connect(context.destination);
  tone.onended = () => context.close(); // else the desktop would list this program among those that play something
  tone.start();
  tone.stop(context.currentTime + SECONDS);
}
