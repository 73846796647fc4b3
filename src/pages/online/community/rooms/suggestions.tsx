import { AIMED_CLICKS_ONLY, Button } from '#pages/kit/ui'
import { displayName, useCommunity } from '#pages/model/community'
import type { RoomSuggestion } from '#shared/online/community'

interface Props {
  room: string
  onAnswer(suggestion: RoomSuggestion, accept: boolean): Promise<void>
}

/** What others suggest for the user's own panes. */
export function Suggestions({ room, onAnswer }: Props) {
  const suggestions = useCommunity((community) => community.suggestions)
  const items = useCommunity(({ rooms }) => rooms[room])
  const me = useCommunity((community) => community.me?.id)
  const profiles = useCommunity((community) => community.profiles)
  return suggestions.map((suggestion) => {
    const { id, item, from, text, status } = suggestion
    const own = items?.find((each) => each.id === item && each.owner === me)
    if (suggestion.room !== room || status !== 'pending' || !own) return null
    return (
      <article key={id} className="room-suggestion" aria-label="Предложение" {...AIMED_CLICKS_ONLY}>
        <p>
          <b className="talk-name">{displayName(profiles[from], from)}</b>
          {` предлагает промпт для «${own.pane?.title ?? ''}»:`}
        </p>
        <pre>{text}</pre>
        <Button onClick={() => void onAnswer(suggestion, true)}>Вставить в панель (без Enter)</Button>
        <Button kind="quiet" onClick={() => void onAnswer(suggestion, false)}>
          Отклонить
        </Button>
      </article>
    )
  })
}
