import { Icon } from '#pages/kit/icons'

/** Of what a player can do in a game. */
export const ICONS = {
  resign: <Icon name="flag" />,
  draw: <span aria-hidden>½</span>,
  undo: <Icon name="undo" />,
  hint: <Icon name="bulb" />,
  stop: <Icon name="close" />,
}

export const BotFace = () => (
  <svg className="game-bot" viewBox="0 0 24 24" width={20} height={20} aria-hidden>
    <path d="M12 3.5V7M8.5 16.25h7" />
    <circle cx="12" cy="3" r="1.25" />
    <rect x="4" y="7" width="16" height="13" rx="4" />
    <circle cx="8.75" cy="12" r="1.25" />
    <circle cx="15.25" cy="12" r="1.25" />
  </svg>
)
