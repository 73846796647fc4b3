/** The application's sign: a prompt in a pane. */
export const Mark = ({ size }: { size: number }) => (
  <svg width={size} height={size} viewBox="0 0 18 18" aria-hidden="true">
    <rect x="1" y="1" width="16" height="16" rx="4.5" fill="var(--yelt)" />
    <path d="m5 6 2.75 3L5 12M9.75 12H13" fill="none" stroke="#fff" strokeWidth="1.75" strokeLinecap="round" />
  </svg>
)
