import { List } from '#pages/kit/ui'

interface SuggestionsProps {
  texts: readonly string[]
  onPick(text: string): void
}

/** What a conversation may begin with. */
export const Suggestions = ({ texts, onPick }: SuggestionsProps) => (
  <List label="С чего начать" className="chat-suggestions">
    {texts.map((text) => (
      <button key={text} type="button" className="ui-item" onClick={() => onPick(text)}>
        {text}
      </button>
    ))}
  </List>
)
