import './checkers-piece.css'

const Crown = () => <path data-crown d="M14.5 28.5 12.5 17l5.5 4.5 4.5-7 4.5 7 5.5-4.5-2 11.500z" />

export const Disc = ({ code }: { code: string }) => (
  <svg viewBox="0 0 45 45" className="checkers-piece" data-side={code.toLowerCase()} aria-hidden="true">
    <ellipse data-shadow cx="22.5" cy="25" rx="17" ry="17" />
    <circle cx="22.5" cy="22" r="17" />
    <circle data-ring cx="22.5" cy="22" r="12" />
    {code === code.toUpperCase() && <Crown />}
  </svg>
)
