import { Badge, Segmented, tip } from '#pages/kit/ui'
import { useCommunity, useIsSwitchedOff } from '#pages/model/community'
import { ScreenActions } from '#pages/model/headers'
import { type GamesTab, useGames } from '../play/index.ts'
import { GameRatings } from '../ratings/game-ratings.tsx'
import { GameHistory } from '../review/game-history.tsx'
import { Play } from './play.tsx'
import './games.css'

const TABS: readonly { value: GamesTab; label: string }[] = [
  { value: 'play', label: 'Играть' },
  { value: 'history', label: 'История' },
  { value: 'rating', label: 'Рейтинг' },
]

const SECTIONS = { play: Play, history: GameHistory, rating: GameRatings }

function Connection() {
  const { state, reason } = useCommunity((community) => community.status)
  const noConnection = `играть с людьми — ${useIsSwitchedOff() ? 'выключено' : 'нет связи'}`
  const text = { online: 'в сети', signin: 'войдите, чтобы играть с людьми' }[state as string] ?? noConnection
  return (
    <span {...(reason && tip(reason))}>
      <Badge tone={state === 'online' ? 'run' : undefined}>{text}</Badge>
    </span>
  )
}

/** The games screen. `compact` is its form in the community's pane, which only plays. */
export function GamesView({ compact = false }: { compact?: boolean }) {
  const tab = useGames((games) => games.tab)
  const Section = SECTIONS[tab]
  if (compact) return <Play compact />
  return (
    <main className="games backdrop" data-key-region>
      <ScreenActions />
      <div className="games-head">
        <Segmented
          label="Раздел игр"
          value={tab}
          options={TABS}
          onChange={(chosen) => useGames.getState().set({ tab: chosen })}
        />
        <Connection />
      </div>
      <Section />
    </main>
  )
}
