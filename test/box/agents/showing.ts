/** A turn that shows things: a picture that it makes, a page that runs, and a film that doesn't come about. */
import type { Step } from '../script.ts';
import { HOME } from '../state.ts';

/**
 * Drawn on a grid of 64 by 36, which is 1920 by 1080 divided by 30, so the picture fills its size
 * without distortion. showThings states the same width and height.
 */
export const LANDSCAPE = `<svg xmlns="http://www.w3.org/2000/svg" width="1920" height="1080" viewBox="0 0 64 36"><rect width="64" height="36" fill="#33436e"/><circle cx="45" cy="16" r="5" fill="#e8caa0"/><path d="M0 23l11-9 11 8 7-5 16 9 10-6 9 5v11H0z" fill="#263457"/><path d="M0 29l15-6 14 6 16-4 19 6v5H0z" fill="#1a2542"/></svg>`;

/**
 * A page of its own, with style and script inline. The figure serves twice: as the bar's height in
 * percent and as the label after a click, when "Jan" becomes "Jan: 60 %". The body has a fixed
 * height of 100vh, without which the percentages would have nothing to refer to.
 */
const CHART = `<body style="display:flex;gap:12px;align-items:end;box-sizing:border-box;height:100vh;margin:0;padding:24px;background:#0b1020;color:#9aa6c0;font:12px sans-serif">
<script>
for (const [month, moved] of [['Jan', 60], ['Feb', 72], ['Mar', 85], ['Apr', 40]]) {
  const bar = document.body.appendChild(document.createElement('div'));
  bar.style.cssText = 'flex:1;padding:4px;border-radius:4px;background:#0ea5a4;color:#0b1020;height:' + moved + '%';
  bar.textContent = month;
  bar.onclick = () => { bar.textContent = month + ': ' + moved + ' %'; };
}
</script>`;

/** All in one message. */
export const showPictures = (count: number): Step[] =>
  Array.from({ length: count }, (_, at) => ({
    show: { path: `${HOME}/pictures/${at}.svg`, mime: 'image/svg+xml', content: LANDSCAPE },
  }));

/**
 * The film is marked to fail, and the closing words count on that. They also name the header's
 * path, so a change of the path above has to be made there too.
 */
export const showThings: Step[] = [
  { say: 'First the header for the landing page.\n' },
  {
    show: {
      path: `${HOME}/pictures/landing-header.svg`,
      mime: 'image/svg+xml',
      title: 'Header for the landing page',
      width: 1920,
      height: 1080,
      content: LANDSCAPE,
    },
  },
  { say: 'And how far the invoices are. Click a bar for its figure.\n' },
  { widget: 'Invoices moved per month', html: CHART, aspectRatio: 2.5 },
  { say: 'Last, the checkout as a film.\n' },
  {
    show: { path: `${HOME}/pictures/checkout.mp4`, mime: 'video/mp4', title: 'The checkout', fails: true },
  },
  { say: 'The film did not come about. The picture lies in `~/pictures/landing-header.svg`.\n' },
];
