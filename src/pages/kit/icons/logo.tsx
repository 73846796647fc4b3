/** A prompt that waits for input; `assets/index.html` has it as the icon of the window. */
export const Logo = () => (
  <svg className="title-logo" width={18} height={18} viewBox="0 0 18 18" aria-hidden>
    <rect x="1" y="1" width="16" height="16" rx="4.5" fill="var(--yelt)" />
    <path d="m5 6 2.75 3L5 12M9.75 12H13" fill="none" stroke="#fff" strokeWidth="1.75" strokeLinecap="round" />
  </svg>
)
