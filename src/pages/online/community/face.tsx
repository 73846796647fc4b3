import './face.css'

interface FaceProps {
  /** What a user or a chat has for a picture. */
  emoji: string
  /** Of a user who is online. */
  status?: string
  large?: boolean
}

export const Face = ({ emoji, status, large }: FaceProps) => (
  <span className="talk-face" data-status={status} data-large={large} aria-hidden>
    {emoji}
  </span>
)
