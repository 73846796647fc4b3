import { useRef, useState } from 'react'
import { record } from '#pages/kit/system'
import { askUser, Button, Field, Notice, TextArea, TextInput, tip, useLoad, useMoment } from '#pages/kit/ui'
import { setTyped, typedIn } from '#pages/model/chats'
import { messageOf, parsedOrNothing } from '#shared/base'
import { changeOf, draftOf, emptyDraft, isSame, type PromptDraft } from './draft.ts'
import { PromptList } from './prompt-list.tsx'

const SAVED_MS = 1500

export interface PromptLibraryProps {
  /** There is a pane to insert into. */
  hasTarget: boolean
  onInsert(text: string): void
  onClose(): void
}

const DRAFT = 'prompt'
const keptDraft = () => parsedOrNothing(typedIn(DRAFT)) as { draft: PromptDraft; stored?: PromptDraft } | undefined

const listPrompts = () => yelto.promptsList()

/** False when another window has changed the prompt since it was opened, and the user wants that version kept. */
async function mayReplace(opened: PromptDraft | undefined): Promise<boolean> {
  const now = (await listPrompts()).find(({ id }) => id === opened?.id)
  if (!now || isSame(draftOf(now), opened)) return true
  const text = `Промпт «${now.title}» изменили в другом окне. Сохранить поверх и потерять ту версию?`
  return askUser({ text, confirm: 'Сохранить поверх', danger: true })
}

function DraftFields({ draft, onChange }: { draft: PromptDraft; onChange(draft: PromptDraft): void }) {
  const field = (name: 'title' | 'tags' | 'body', label: string, placeholder: string) => {
    const Input = name === 'body' ? TextArea : TextInput
    const change = (text: string) => onChange({ ...draft, [name]: text })
    return (
      <Field label={label}>
        <Input label={label} placeholder={placeholder} value={draft[name]} onChange={change} />
      </Field>
    )
  }
  return (
    <>
      {field('title', 'Название', 'Например: Ревью PR')}
      {field('tags', 'Теги (через запятую)', 'ревью, тесты, рефакторинг')}
      {field('body', 'Текст промпта', 'Текст, который будет вставлен в активную панель…')}
    </>
  )
}

const EmptyEditor = ({ isFirst, onNew }: { isFirst: boolean; onNew(): void }) => (
  <div className="prompt-none">
    <p>
      {isFirst
        ? 'Сохраните текст, который часто пишете агентам: отсюда он вставится в активную панель.'
        : 'Выберите промпт из списка слева, чтобы посмотреть, отредактировать или вставить его, либо создайте новый.'}
    </p>
    <Button icon="plus" onClick={onNew}>
      Новый промпт
    </Button>
  </div>
)

export function LibraryBody({ hasTarget, onInsert, onClose }: PromptLibraryProps) {
  const list = useLoad(listPrompts)
  const [draft, showDraft] = useState(() => keptDraft()?.draft)
  const [failure, setFailure] = useState('')
  const [justSaved, showSaved] = useMoment<true>(SAVED_MS)
  /** Counts the drafts opened: an answer must not land in a later one. */
  const opened = useRef(0)
  const saving = useRef(false)
  /** The draft's prompt as it was when it was opened or saved last. */
  const stored = useRef(keptDraft()?.stored)
  const latest = useRef(draft)

  const isUnsaved = (written: PromptDraft) => !isSame(written, stored.current ?? emptyDraft)

  /** What is not saved waits for the next time that the library is opened. */
  function setDraft(next: PromptDraft | undefined) {
    setTyped(DRAFT, next && isUnsaved(next) ? JSON.stringify({ draft: next, stored: stored.current }) : '')
    latest.current = next
    showDraft(next)
  }

  function open(next: PromptDraft | undefined) {
    opened.current++
    stored.current = next
    setDraft(next)
    setFailure('')
    showSaved(undefined)
  }

  /** Another prompt takes the place of the one that is being written. */
  async function change(next: PromptDraft) {
    const text = `Отбросить несохранённые правки промпта «${draft?.title.trim() || 'без названия'}»?`
    if (draft && isUnsaved(draft) && !(await askUser({ text, confirm: 'Отбросить', danger: true }))) return
    open(next)
  }

  async function save(sent: PromptDraft) {
    // The second click of a double one would add a new prompt twice.
    if (saving.current) return
    saving.current = true
    const turn = opened.current
    try {
      if (!(await mayReplace(stored.current))) return
      const saved = await yelto.promptsSave(changeOf(sent))
      void list.reload()
      if (!saved || turn !== opened.current) return
      stored.current = draftOf(saved)
      // What was typed meanwhile stays.
      const now = latest.current
      setDraft(now && now !== sent ? { ...now, id: saved.id } : draftOf(saved))
      setFailure('')
      showSaved(true)
    } catch (error) {
      showSaved(undefined)
      setFailure(`Не удалось сохранить: ${messageOf(error)}`)
    } finally {
      saving.current = false
    }
  }

  async function remove(id: string, title: string) {
    const text = `Удалить промпт «${title.trim() || 'без названия'}»?`
    if (!(await askUser({ text, confirm: 'Удалить', danger: true }))) return
    try {
      await yelto.promptsDelete(id)
      open(undefined)
      await list.reload()
    } catch (error) {
      setFailure(`Не удалось удалить: ${messageOf(error)}`)
    }
  }

  function insert(text: string) {
    onInsert(text)
    record('prompt_library_insert', { len: text.length })
    onClose()
  }

  const error = failure || (list.error && `Не удалось загрузить промпты: ${list.error}`)
  const begin = () => change(emptyDraft)
  return (
    <>
      <PromptList
        prompts={list.value ?? (list.loading ? undefined : [])}
        editedId={draft?.id}
        onChoose={(prompt) => change(draftOf(prompt))}
        onNew={begin}
      />
      <div className="prompt-editor">
        {draft ? (
          <DraftFields draft={draft} onChange={setDraft} />
        ) : (
          <EmptyEditor isFirst={list.value?.length === 0} onNew={begin} />
        )}
        {error && <Notice kind="fail">{error}</Notice>}
        {draft && (
          <footer>
            {draft.id !== null && (
              <Button kind="danger" onClick={() => remove(draft.id!, draft.title)}>
                Удалить
              </Button>
            )}
            <Button
              disabled={!(draft.title + draft.body).trim() && 'Сначала напишите промпт'}
              onClick={() => save(draft)}
            >
              {justSaved ? 'Сохранено ✓' : draft.id === null ? 'Добавить' : 'Сохранить'}
            </Button>
            <Button
              kind="primary"
              disabled={
                hasTarget
                  ? !draft.body.trim() && 'Сначала напишите промпт'
                  : 'Нет активного терминала — добавьте панель в воркспейс'
              }
              onClick={() => insert(draft.body)}
              {...tip('Впечатать текст в активную панель')}
            >
              Вставить ↵
            </Button>
          </footer>
        )}
      </div>
    </>
  )
}
