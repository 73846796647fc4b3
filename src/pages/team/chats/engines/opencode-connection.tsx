import { type FormEvent, useEffect, useState } from 'react'
import { askUser, Button, Notice } from '#pages/kit/ui'
import { messageOf } from '#shared/base'
import type { OpenCodeConnectionView } from '#shared/programs/harness'
import { type ConnectionDraft, freshDraft, OpenCodeFields } from './opencode-fields.tsx'
import './engines.css'

const draftOf = ({ router, provider, model, baseUrl = '', protocol }: OpenCodeConnectionView): ConnectionDraft =>
  router
    ? { ...freshDraft(provider, model), router }
    : { ...freshDraft(provider, model), baseUrl, ...(protocol && { protocol }) }

const NOT_CONNECTED = 'Подключить API или локальную модель'
const nameOf = ({ configured, router, provider, model }: OpenCodeConnectionView): string =>
  configured ? `${router ? 'Yelto Router' : provider} / ${model}` : NOT_CONNECTED

/** The chip and the form by which OpenCode's chats get their model. */
export function OpenCodeConnection({ busy }: { busy: boolean }) {
  const [stored, setStored] = useState<OpenCodeConnectionView>()
  const [draft, setDraft] = useState(() => freshDraft('openai'))
  const [open, setOpen] = useState(false)
  const [saving, setSaving] = useState(false)
  const [error, setError] = useState('')

  useEffect(() => {
    yelto.openCodeConnection().then(
      (view) => {
        setStored(view)
        setDraft(draftOf(view))
        setOpen(!view.configured)
      },
      () => {
        setError('Не удалось прочитать подключение')
        setOpen(true)
      },
    )
  }, [])

  async function change(request: Promise<OpenCodeConnectionView> | undefined, otherwise: string) {
    setError(request ? '' : 'Установите полный выпуск Desktop')
    if (!request) return
    setSaving(true)
    try {
      const view = await request
      setStored(view)
      setDraft(draftOf(view))
      setOpen(!view.configured)
    } catch (failure) {
      setError(messageOf(failure) || otherwise)
    } finally {
      setSaving(false)
    }
  }

  function save(event: FormEvent) {
    event.preventDefault()
    void change(yelto.saveOpenCodeConnection(draft), 'Не удалось сохранить ключ')
  }

  async function remove() {
    const question = stored?.router
      ? { text: 'Отключить чаты OpenCode от Yelto Router?', confirm: 'Отключить' }
      : {
          text: 'Удалить подключение OpenCode? Ключ API сотрётся из ключницы — его придётся ввести заново.',
          confirm: 'Удалить',
        }
    if (!(await askUser({ ...question, danger: true }))) return
    await change(yelto.removeOpenCodeConnection(), 'Не удалось удалить подключение')
  }

  return (
    <>
      <Button
        kind="quiet"
        size="small"
        className="chat-chip"
        disabled={busy}
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      >
        <span>{stored ? nameOf(stored) : NOT_CONNECTED}</span>
      </Button>
      {open && (
        <form className="chat-connection" aria-label="Подключение OpenCode" onSubmit={save}>
          <fieldset disabled={busy || saving}>
            <OpenCodeFields draft={draft} onChange={setDraft} />
            <footer>
              <Button type="submit" kind="primary">
                {saving ? 'Сохраняю…' : 'Сохранить подключение'}
              </Button>
              {stored?.configured && (
                <Button kind="danger" onClick={remove}>
                  {stored.router ? 'Отключить Yelto Router' : 'Удалить подключение с компьютера'}
                </Button>
              )}
            </footer>
          </fieldset>
          {error && <Notice kind="fail">{error}</Notice>}
        </form>
      )}
    </>
  )
}
