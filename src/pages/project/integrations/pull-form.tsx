import { type FormEvent, useState } from 'react'
import { Button, Field, TextArea, TextInput, Toggle, UNTICKED } from '#pages/kit/ui'
import { useTypedEdits } from '#pages/model/chats'
import type { IntegrationConnection } from '#shared/project/integrations'
import type { Integrations } from './use-integrations.ts'

const EMPTY = { base: 'main', title: '', body: '', draft: true }

/** Where the text of a request is that was begun for the connection. */
export const pullPlace = (connectionId: string): string => `pull:${connectionId}`

interface PullFormProps {
  integrations: Integrations
  connection: IntegrationConnection
  root?: string
  head: string
  onHead(head: string): void
  /** Stays the same until something changes, so that a repeated request is answered from the journal. */
  operation: { id: string; renew(): void; confirmed: boolean; confirm(on: boolean): void }
}

export function PullForm({ integrations, connection, root, head, onHead, operation }: PullFormProps) {
  const { run, refresh } = integrations
  const { edits, setEdits, forget } = useTypedEdits<typeof EMPTY>(pullPlace(connection.id))
  const [expectedHead, setExpectedHead] = useState('')
  const form = { ...EMPTY, ...edits }

  function change(part: Partial<typeof form>) {
    setEdits((now) => ({ ...now, ...part }))
    operation.renew()
  }
  function changeCommit(commit: string) {
    setExpectedHead(commit)
    operation.renew()
  }

  const readBranch = () =>
    run(async () => {
      const found = await yelto.integrationsBranch(root ?? '')
      if (!found) return
      onHead(found.branch)
      changeCommit(found.sha)
    })

  function submit(event: FormEvent) {
    event.preventDefault()
    void run(async () => {
      const { id, confirmed } = operation
      const receipt = await yelto.integrationsCreatePull({
        ...form,
        expectedHead,
        id,
        connectionId: connection.id,
        head,
        confirmed,
      })
      if (receipt?.state === 'unknown') operation.confirm(false)
      else operation.renew()
      if (receipt?.state === 'done') forget()
      await refresh()
      return receipt?.message ?? receipt?.state
    })
  }

  return (
    <form className="integrations-form" onSubmit={submit}>
      <h3>Создать PR / MR</h3>
      {root && <Button onClick={readBranch}>Прочитать текущую ветку и SHA</Button>}
      <Field label="Из ветки">
        <TextInput required label="Из ветки" value={head} onChange={onHead} />
      </Field>
      <Field label="Точный коммит (ветка должна быть уже отправлена)">
        <TextInput
          required
          label="Точный коммит (ветка должна быть уже отправлена)"
          value={expectedHead}
          onChange={changeCommit}
        />
      </Field>
      <Field label="В целевую ветку">
        <TextInput required label="В целевую ветку" value={form.base} onChange={(base) => change({ base })} />
      </Field>
      <Field label="Заголовок">
        <TextInput required label="Заголовок" value={form.title} onChange={(title) => change({ title })} />
      </Field>
      <Field label="Описание">
        <TextArea label="Описание" rows={4} value={form.body} onChange={(body) => change({ body })} />
      </Field>
      <Toggle label="Draft" checked={form.draft} onChange={(draft) => change({ draft })} />
      <Toggle
        label={`Подтверждаю публикацию этого PR/MR в ${connection.resource}: ${head} → ${form.base}`}
        checked={operation.confirmed}
        onChange={operation.confirm}
      />
      <Button kind="primary" type="submit" disabled={!operation.confirmed && UNTICKED}>
        Создать PR / MR
      </Button>
    </form>
  )
}
