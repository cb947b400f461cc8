// The frame shows its colours before anything else has arrived.
try {
  document.documentElement.dataset.appearance = localStorage.getItem('appearance.color') ?? '';
} catch {}

// The first Chinese text makes the browser search its fonts. It does so now, while the rest of the page arrives. These
// are the fonts of `--ui-font`, with their weights.
const pen = new OffscreenCanvas(1, 1).getContext('2d');
for (const weight of [400, 600, 700]) {
  pen.font = `${weight} 13px "Microsoft YaHei UI", "PingFang SC", "Noto Sans CJK SC", system-ui, sans-serif`;
  pen.measureText('首页 ⓘ');
}
