/** The product's face. It takes its colours from the palette. */
export function RobotIcon() {
  // Drawn on a grid of 48 units and shown at 28 pixels. Later shapes cover earlier ones, so the
  // order counts: the antenna reaches down to 12 and the head, which starts at 11, hides its lower
  // end; visor, eyes and mouth then lie on the head. The gradients are found by id in the whole
  // document, so no other element may use these ids. Screen readers skip the icon, so whatever
  // needs a name must have it elsewhere.
  return (
    <svg className="robot-icon" viewBox="0 0 48 48" width="28" height="28" aria-hidden="true">
      <defs>
        <linearGradient id="robot-shell" x1="0" y1="0" x2="0" y2="1">
          <stop offset="0" stopColor="var(--ui-icon)" />
          <stop offset="1" stopColor="var(--ui-accent)" />
        </linearGradient>
        <linearGradient id="robot-visor" x1="0" y1="0" x2="0" y2="1">
          <stop offset="0" stopColor="var(--ui-bg)" stopOpacity="0.92" />
          <stop offset="1" stopColor="var(--ui-bg)" />
        </linearGradient>
        <linearGradient id="robot-eyes" x1="0" y1="0" x2="0" y2="1">
          <stop offset="0" stopColor="var(--ui-accent)" />
          <stop offset="1" stopColor="var(--ui-icon)" />
        </linearGradient>
      </defs>
      <path d="M24 12V7" stroke="var(--ui-icon)" strokeWidth="3" strokeLinecap="round" />
      <circle cx="24" cy="5" r="3" fill="var(--ui-icon)" />
      <path d="M4.5 23v8M43.5 23v8" stroke="var(--ui-accent)" strokeWidth="4" strokeLinecap="round" />
      <rect x="8" y="11" width="32" height="32" rx="10" fill="url(#robot-shell)" />
      <rect x="12.5" y="18" width="23" height="15" rx="7.5" fill="url(#robot-visor)" />
      <path
        d="M16.2 27q2.8-4.4 5.6 0M26.2 27q2.8-4.4 5.6 0"
        fill="none"
        stroke="url(#robot-eyes)"
        strokeWidth="2.6"
        strokeLinecap="round"
      />
      <path d="M20.5 38h7" stroke="var(--ui-bg)" strokeWidth="2" strokeLinecap="round" />
    </svg>
  );
}
