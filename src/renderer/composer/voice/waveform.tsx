/** What the microphone hears, drawn at every frame and without React. */
import { useEffect, useRef } from 'react';
import styles from './voice.module.css';

const GAP = 1.5;

function draw(pen: CanvasRenderingContext2D, levels: Float32Array, size: DOMRectReadOnly, paused: boolean) {
  const { width, height } = size;
  // Shares out what the gaps leave, but never goes below 1.2. For 100 levels in a width of 200 the
  // share would be 0.515, so the bars take 1.2 and need 268.5 with their gaps. `left` becomes
  // -68.5, which pushes the first ones out of view.
  const barWidth = Math.max(1.2, (width - (levels.length - 1) * GAP) / levels.length);
  // In a narrow row it is the oldest bars that find no room.
  const left = Math.min(0, width - levels.length * (barWidth + GAP) + GAP);
  pen.clearRect(0, 0, width, height);
  levels.forEach((level, i) => {
    if (level <= 0) return;
    const barHeight = Math.max(1.5, level * (height - 2));
    // Later levels are more opaque: of 100, the first has 0.35 and the one at index 50 has 0.675.
    pen.globalAlpha = paused ? 0.45 : 0.35 + (0.65 * i) / levels.length;
    pen.beginPath();
    pen.roundRect(left + i * (barWidth + GAP), (height - barHeight) / 2, barWidth, barHeight, barWidth / 2);
    pen.fill();
  });
}

export function VoiceWaveform({ paused, levels }: { paused: boolean; levels: Float32Array }) {
  const surface = useRef<HTMLCanvasElement>(null);
  useEffect(() => {
    const canvas = surface.current!;
    const pen = canvas.getContext('2d');
    if (!pen) return;
    let frame = 0;
    const sizes = new ResizeObserver(([entry]) => {
      const size = entry!.contentRect;
      const ratio = devicePixelRatio || 1;
      // Setting the width resets the pen, its scale and colour included. That is why both are set
      // again below, and why the scale doesn't add up over several resizes.
      canvas.width = Math.max(1, size.width * ratio);
      canvas.height = size.height * ratio;
      pen.scale(ratio, ratio);
      pen.fillStyle = getComputedStyle(canvas).color;
      const loop = () => {
        draw(pen, levels, size, paused);
        if (!paused) frame = requestAnimationFrame(loop);
      };
      // Ends the loop of the previous size, which would otherwise go on drawing beside the new
      // one.
      cancelAnimationFrame(frame);
      loop();
    });
    sizes.observe(canvas);
    return () => {
      sizes.disconnect();
      cancelAnimationFrame(frame);
    };
  }, [paused, levels]);
  return <canvas ref={surface} className={styles.wave} />;
}
