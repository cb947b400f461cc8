// The frame shows its colours before anything else has arrived.
try {
  document.documentElement.dataset.appearance = localStorage.getItem('appearance.color') ?? '';
} catch {}
