import { useState } from 'react'
import { Button, Group, Hint, IconButton, Row, TextInput } from '#pages/kit/ui'
import { useSettingsStore } from '#pages/model/settings'
import { useWorkspace } from '#pages/model/workspaces'
import { MAX_VOICE_ALIASES, MAX_VOICE_TERMS, type VoiceTerm } from '#shared/programs/settings'
import { VoiceToggle } from './voice-toggle.tsx'

const write = (voiceVocabulary: VoiceTerm[]) => useSettingsStore.getState().update({ voiceVocabulary })

/** The user's own names: how they are written, and how they may be heard. */
export function VocabularyGroup() {
  const { voiceVocabulary: terms, voiceVocabularyEnabled } = useSettingsStore(({ settings }) => settings)
  /** A new one, until it has a text. */
  const [draft, setDraft] = useState<VoiceTerm>()
  const rows = draft ? [draft, ...terms] : terms
  const add = () => setDraft({ id: crypto.randomUUID(), text: '', aliases: [], enabled: true })

  function change(term: VoiceTerm, changed: VoiceTerm) {
    if (term === draft) setDraft(undefined)
    write(rows.map((each) => (each === term ? changed : each)).filter(({ text }) => text))
  }
  function remove(term: VoiceTerm) {
    if (term === draft) setDraft(undefined)
    else write(terms.filter((each) => each !== term))
  }

  return (
    <Group title="Словарь">
      <VoiceToggle
        name="voiceVocabularyEnabled"
        label="Писать названия по словарю"
        hintText="Распознаватель ждёт этих слов, а услышанное похоже исправляется."
      />
      <VoiceToggle
        name="voiceProjectContext"
        label="Подсказывать названия проекта"
        hintText="Имя проекта и адреса сайтов, открытых в его браузере."
      />
      {voiceVocabularyEnabled && (
        <>
          <Button
            icon="plus"
            disabled={
              draft !== undefined
                ? 'Сначала заполните новую строку'
                : terms.length >= MAX_VOICE_TERMS && `Больше ${MAX_VOICE_TERMS} названий словарь не вмещает`
            }
            onClick={add}
          >
            Добавить название
          </Button>
          <Hint>Слева — как писать, справа — как это слышится, через запятую.</Hint>
          {rows.map((term) => (
            <TermRow
              key={term.id}
              term={term}
              onChange={(changed) => change(term, changed)}
              onRemove={() => remove(term)}
            />
          ))}
        </>
      )}
    </Group>
  )
}

interface TermRowProps {
  term: VoiceTerm
  onChange(term: VoiceTerm): void
  onRemove(): void
}

function TermRow({ term, onChange, onRemove }: TermRowProps) {
  const [text, setText] = useState(term.text)
  const [aliases, setAliases] = useState(term.aliases.join(', '))
  const workspace = useWorkspace(term.workspaceId ?? '')

  /** When the field is left: half a word must not become a name. */
  function save() {
    const heard = aliases.split(',').map((alias) => alias.trim())
    if (text.trim())
      onChange({ ...term, text: text.trim(), aliases: [...new Set(heard.filter(Boolean))].slice(0, MAX_VOICE_ALIASES) })
    else setText(term.text)
  }

  return (
    <Row>
      <TextInput
        label="Название"
        placeholder="Название"
        autoFocus={!term.text}
        value={text}
        onChange={setText}
        onBlur={save}
      />
      <TextInput
        label={`Как слышится «${term.text}»`}
        placeholder="Как слышится"
        value={aliases}
        onChange={setAliases}
        onBlur={save}
      />
      {workspace && <Hint>{workspace.name}</Hint>}
      <IconButton icon="trash" label={`Удалить «${term.text}»`} onClick={onRemove} />
    </Row>
  )
}
