import { type GameId, gameDef } from '#shared/online/games'
import { GameGlyph } from '../boards/index.ts'
import { META } from './texts.ts'
import './panel.css'

export const GameHead = ({ game, line }: { game: GameId; line: string }) => (
  <div className="game-head">
    <span style={{ color: META[game].color }}>
      <GameGlyph id={game} />
    </span>
    <div>
      <b>{gameDef(game).title}</b>
      <small>{line}</small>
    </div>
  </div>
)
