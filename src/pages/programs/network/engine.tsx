import { useEffect, useState } from 'react'
import { Button, ConfirmButton, Field, Group, Notice } from '#pages/kit/ui'
import type { Result } from '#shared/base'
import type { NetSnapshot } from '#shared/programs/network'
import { useTask } from './use-task.ts'

const NEEDED_FOR = 'Нужен для всех прокси, кроме HTTP и SOCKS5.'

export function Engine({ snapshot: { engine } }: { snapshot: NetSnapshot }) {
  const { busy, error, run } = useTask()
  const [percent, setPercent] = useState(0)
  useEffect(() => yelto.onNetEngineProgress(setPercent), [])
  const change = (failed: string, ask: () => Promise<Result<object>>) =>
    run(async () => {
      setPercent(0)
      const outcome = await ask()
      if (!outcome.ok) throw new Error(`${failed}: ${outcome.error}`)
    })

  const { found, installable } = engine
  const byHand = !found && !installable ? ' Установите его вручную так, чтобы он был в PATH.' : ''
  return (
    <Group title="Движок туннелей">
      <Field label={found ? `sing-box ${found.version}` : 'sing-box не установлен'} hintText={NEEDED_FOR + byHand}>
        {!found && installable && (
          <Button disabled={busy} onClick={() => change('Не удалось установить', yelto.netEngineInstall)}>
            {busy ? `Скачиваю… ${percent} %` : 'Скачать и установить'}
          </Button>
        )}
        {found?.downloaded && (
          <ConfirmButton
            label="Удалить движок"
            confirmLabel="Точно удалить?"
            onConfirm={() => change('Не удалось удалить', yelto.netEngineRemove)}
          />
        )}
        {error && <Notice kind="fail">{error}</Notice>}
      </Field>
    </Group>
  )
}
