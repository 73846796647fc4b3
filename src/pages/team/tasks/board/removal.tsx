import { useCallback } from 'react'
import { AIMED_CLICKS_ONLY, Button, Loaded, useLoad } from '#pages/kit/ui'
import { Inset } from '../inset.tsx'
import { useBoard } from './board-store.ts'

interface RemovalProps {
  /** The panel's place among those of the board. */
  place: string
  /** All tasks that go. */
  ids: readonly string[]
  question: string
  confirm: string
  request(discard: boolean): Promise<unknown> | undefined
}

/** Asks before something goes for good, and names the files that nobody else has. */
export function Removal({ place, ids, question, confirm, request }: RemovalProps) {
  const busy = useBoard((board) => board.busy !== '')
  const { run, closePanel } = useBoard.getState()
  const key = ids.join(' ')
  const look = useCallback(() => yelto.tasksOnlyInCopies(key.split(' ')), [key])
  const files = useLoad(look)
  const close = () => closePanel('remove')
  const remove = (shown: readonly string[]) =>
    run(place, async () => {
      const lost = await look()
      // An agent may have gone on while the panel was open.
      if (!lost.every((file) => shown.includes(file))) {
        await files.reload()
        throw new Error('Появились новые незакоммиченные файлы. Проверьте список и подтвердите удаление снова.')
      }
      await request(lost.length > 0)
      close()
    })
  return (
    <Inset label="Удаление" onClose={close}>
      <p>{question}</p>
      <Loaded load={files} waiting="Ищу незакоммиченные файлы…" failed="Рабочая копия не читается">
        {(lost) => (
          <>
            {lost.length > 0 && (
              <>
                <p>Пропадут файлы, которых нет ни в одном коммите:</p>
                <pre>{lost.join('\n')}</pre>
              </>
            )}
            <div className="task-actions" {...AIMED_CLICKS_ONLY}>
              <Button size="small" kind="danger" disabled={busy} onClick={() => remove(lost)}>
                {confirm}
              </Button>
              <Button size="small" onClick={close}>
                Отмена
              </Button>
            </div>
          </>
        )}
      </Loaded>
    </Inset>
  )
}
