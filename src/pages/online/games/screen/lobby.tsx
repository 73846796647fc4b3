import { isPopoutWindow } from '#pages/kit/system'
import { Button, Segmented } from '#pages/kit/ui'
import { SwitchOnButton, useCommunity, useIsSwitchedOff } from '#pages/model/community'
import { showCodeScreen } from '#pages/model/modes'
import { useMarkedPrograms } from '#pages/model/programs'
import { useStore } from '#pages/model/workspaces'
import { SignInHint } from '#pages/online/account'
import { GAMES, PERSONAS } from '#shared/online/games'
import { HARNESS_CAPS, programOptions } from '#shared/programs/harness'
import { GameGlyph } from '../boards/index.ts'
import { Radios } from '../controls/radios.tsx'
import { BOT_ELO, START_ELO, useGameHistory } from '../history/index.ts'
import { META } from '../panel/index.ts'
import { type GameMode, LEVELS, useGames } from '../play/index.ts'
import { SPEED_LABEL, speedOf, TIME_CONTROLS } from '../time-controls.ts'
import { tint } from '../tint.ts'
import { begin } from './begin.ts'
import { Invitations, OwnMatches, OwnSearches, PeopleOnline } from './people.tsx'
import './lobby.css'

const MODES: readonly { value: GameMode; label: string; title: string }[] = [
  { value: 'bot', label: 'Бот', title: 'Встроенный бот, три уровня' },
  { value: 'ai', label: 'Мой ИИ', title: 'Claude Code или Codex по вашей подписке' },
  { value: 'aivai', label: 'ИИ × ИИ', title: 'Claude Code против Codex, вы смотрите' },
  { value: 'people', label: 'Люди', title: 'Живой соперник через сервер' },
]

const BOT_LEVELS = [1, 2, 3] as const
const LEVEL_OPTIONS = BOT_LEVELS.map((level) => ({
  value: `${level}`,
  label: LEVELS[level],
  title: `Сила около ${BOT_ELO[level]}`,
}))

const ENGINES = programOptions('oneShot').map((option) => ({ ...option, icon: HARNESS_CAPS[option.value].icon }))

const PERSONA_OPTIONS = PERSONAS.map(({ id, label, text }) => ({ value: id as string, label, title: text }))

const GAME_TILES = Object.values(GAMES).map(({ id, title }) => ({
  value: id,
  title: META[id].blurb,
  style: tint(id),
  children: (
    <>
      <GameGlyph id={id} />
      {title}
    </>
  ),
}))

const CLOCKS = TIME_CONTROLS.map(({ tc, label }, index) => {
  const speed = SPEED_LABEL[speedOf(tc)]
  return {
    value: String(index),
    children: (
      <>
        <b>{label}</b>
        {speed !== label && <small>{speed}</small>}
      </>
    ),
  }
})

interface Props {
  /** In the community's pane. */
  compact?: boolean
  /** Leads back to the game that it covers. */
  onBack?(): void
  /** The user has chosen what to play. */
  onDone(): void
}

/** Where the user picks a game and an opponent. */
export function Lobby({ compact, onBack, onDone }: Props) {
  const game = useGames((games) => games.game)
  const mode = useGames((games) => games.mode)
  const { set } = useGames.getState()
  return (
    <div className="game-lobby" data-compact={compact}>
      <h2 className="games-label">Игра</h2>
      <Radios
        className="game-tiles"
        label="Игра"
        value={game}
        options={GAME_TILES}
        onChange={(chosen) => set({ game: chosen })}
      />
      {!compact && <p className="games-note">{META[game].blurb}</p>}
      <h2 className="games-label">Соперник</h2>
      <Segmented label="Соперник" value={mode} options={MODES} onChange={(chosen) => set({ mode: chosen })} fill />
      <Opponent mode={mode} />
      <PlayButton
        named
        onPlay={() => {
          onDone()
          begin()
        }}
      />
      {onBack && <Button onClick={onBack}>Вернуться к партии</Button>}
      {/* Only the main window has the screen. */}
      {compact && !isPopoutWindow() && (
        <Button
          kind="quiet"
          onClick={() => {
            set({ tab: 'history' })
            showCodeScreen()
            useStore.getState().openGames()
          }}
        >
          История и рейтинг
        </Button>
      )}
      {mode === 'people' && <PeopleOnline onDone={onDone} />}
      <Invitations onDone={onDone} />
      <OwnSearches />
      <OwnMatches onDone={onDone} />
    </div>
  )
}

function Opponent({ mode }: { mode: GameMode }) {
  switch (mode) {
    case 'bot':
      return <BotLevels />
    case 'ai':
      return <Agent />
    case 'aivai':
      return (
        <p className="games-note">
          Claude Code и Codex играют друг с другом, вы смотрите. Каждый ход — запрос к вашей подписке.
        </p>
      )
    case 'people':
      return <People />
  }
}

function BotLevels() {
  const level = useGames((games) => games.level)
  const game = useGames((games) => games.game)
  const elo = useGameHistory(({ ratings }) => ratings[`bot:${game}`]?.elo ?? START_ELO)
  return (
    <>
      <Segmented
        label="Сложность"
        value={`${level}`}
        options={LEVEL_OPTIONS}
        onChange={(chosen) => useGames.getState().set({ level: BOT_LEVELS.find((each) => `${each}` === chosen) })}
        fill
      />
      <p className="games-note">
        {`Бот около ${BOT_ELO[level]} · ваш рейтинг против ботов `}
        <b>{elo}</b>
      </p>
    </>
  )
}

function Agent() {
  const engines = useMarkedPrograms(ENGINES)
  const engine = useGames((games) => games.engine)
  const persona = useGames((games) => games.persona)
  const { set } = useGames.getState()
  return (
    <>
      <Segmented label="Чей ИИ" value={engine} options={engines} onChange={(chosen) => set({ engine: chosen })} fill />
      <Segmented
        label="Характер"
        value={persona}
        options={PERSONA_OPTIONS}
        onChange={(chosen) => set({ persona: chosen })}
        fill
      />
      <p className="games-note">Ход — один короткий запрос к вашей подписке, без инструментов и доступа к файлам.</p>
    </>
  )
}

function People() {
  const { state, reason } = useCommunity((community) => community.status)
  const isSwitchedOff = useIsSwitchedOff()
  const v2 = useCommunity(({ caps }) => caps.includes('games.v2'))
  const tc = useGames((games) => games.tc)
  if (isSwitchedOff) {
    return (
      <>
        <p className="games-note">Сообщество выключено в настройках.</p>
        <SwitchOnButton />
      </>
    )
  }
  if (state === 'signin') {
    return (
      <p className="games-note">
        <SignInHint>Войдите в аккаунт, чтобы играть с людьми.</SignInHint>
      </p>
    )
  }
  if (state !== 'online') return <p className="games-note">{reason || 'Нет связи с сервером сообщества.'}</p>
  if (!v2) return null
  return (
    <>
      <h2 className="games-label">Время на партию</h2>
      <Radios
        className="game-clocks"
        label="Контроль времени"
        value={String(tc)}
        options={CLOCKS}
        onChange={(chosen) => useGames.getState().set({ tc: Number(chosen) })}
      />
    </>
  )
}

/** `named` tells which game it starts. */
export function PlayButton({ named, onPlay }: { named?: boolean; onPlay(): void }) {
  const game = useGames((games) => games.game)
  const people = useGames(({ mode }) => mode === 'people')
  const online = useCommunity(({ status }) => status.state === 'online')
  const label = people ? 'Найти соперника' : 'Играть'
  return (
    <Button icon="play" kind="primary" size="large" disabled={people && !online} onClick={onPlay}>
      {named ? `${label} · ${GAMES[game].title}` : label}
    </Button>
  )
}
