import { useState } from 'react'
import { Button, Field, Spinner, TextArea } from '#pages/kit/ui'
import { typedIn, useTypedText } from '#pages/model/chats'
import { agentPlace } from '#pages/model/teammates'
import { messageOf } from '#shared/base'
import type { AgentCardDraft } from '#shared/team/teammates'

const WISH = agentPlace(undefined, 'wish')

interface DraftBoxProps {
  onDraft(draft: AgentCardDraft): void
  /** Without a reason: a draft has begun. */
  onFailure(reason?: string): void
}

/** Has a model think up the card of a new agent from one sentence. */
export function DraftBox({ onDraft, onFailure }: DraftBoxProps) {
  const [description, setDescription] = useTypedText(WISH)
  const [drafting, setDrafting] = useState(false)
  const { agentDraft } = yelto
  const ready = !!agentDraft && !drafting && description.trim() !== ''

  async function draft() {
    if (!ready) return
    setDrafting(true)
    onFailure()
    try {
      const card = await agentDraft(description.trim())
      // The user may have given up the new agent: the next one is somebody else.
      if (typedIn(WISH)) onDraft(card)
    } catch (failure) {
      onFailure(messageOf(failure))
    }
    setDrafting(false)
  }

  return (
    <Field label="Создать с ИИ" hintText="Можно и без этого — заполните поля ниже сами.">
      <TextArea
        label="Описание агента"
        rows={2}
        value={description}
        placeholder="Опишите, кто нужен: «QA-инженер, перед релизом гоняет тесты и пишет короткие отчёты»"
        onChange={setDescription}
        onEnter={() => void draft()}
        autoFocus
      />
      <Button
        icon={drafting ? undefined : 'sparkle'}
        disabled={ready || drafting ? drafting : 'Сначала опишите, что агент должен делать'}
        aria-busy={drafting}
        onClick={draft}
      >
        {drafting && <Spinner />}
        Черновик имени, брифа и морды
      </Button>
    </Field>
  )
}
