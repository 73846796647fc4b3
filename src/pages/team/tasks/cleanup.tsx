import { useState } from 'react'
import { Button, Field, Hint, Picker, useRunner } from '#pages/kit/ui'
import type { OrphanCandidate } from '#shared/team/tasks'
import { Fold } from './fold.tsx'

/** Copies that no task needs any more: its own when it is over, and those on which it was checked. */
function Candidates({ roots }: { roots: readonly string[] }) {
  const { busy, message, run } = useRunner()
  const [root, setRoot] = useState(roots[0] ?? '')
  const [entries, setEntries] = useState<readonly OrphanCandidate[]>()
  /** The digest of the copy whose removal waits for a second click. */
  const [confirming, setConfirming] = useState('')

  async function check() {
    setEntries(await yelto.taskOrphanCandidates(root))
    setConfirming('')
  }
  const remove = ({ path, digest }: OrphanCandidate) =>
    run(async () => {
      const kept = await yelto.taskCleanupCandidate({ root, path, digest, confirmed: true })
      await check()
      return kept && `Копия удалена. Коммит ${kept.commit} сохранён: ${kept.retainedRef}`
    })
  function choose(chosen: string) {
    setRoot(chosen)
    setEntries(undefined)
    setConfirming('')
  }

  return (
    <fieldset className="task-fields" disabled={busy}>
      <Hint>
        Копии завершённых задач и копии, на которых шли проверки. Все коммиты остаются в Git; что удалится, написано у
        каждой копии.
      </Hint>
      <Field label="Проект">
        <Picker
          label="Проект"
          value={root}
          options={roots.map((value) => ({ value, label: value }))}
          onChange={choose}
        />
      </Field>
      <Button disabled={!root && 'Сначала выберите проект'} onClick={() => run(check)}>
        Проверить копии
      </Button>
      {entries?.length === 0 && <p>Неиспользуемых копий нет.</p>}
      {entries?.map((entry) => (
        <div key={entry.digest} className="task-role">
          <code>{entry.path}</code>
          <p>{entry.reason}</p>
          {entry.removable &&
            (confirming === entry.digest ? (
              <>
                <p>Удалить эту папку? Всё, что в ней закоммичено, останется в Git.</p>
                <div className="task-actions">
                  <Button kind="danger" onClick={() => remove(entry)}>
                    Подтверждаю удаление этой копии
                  </Button>
                  <Button onClick={() => setConfirming('')}>Отмена</Button>
                </div>
              </>
            ) : (
              <Button onClick={() => setConfirming(entry.digest)}>Очистить…</Button>
            ))}
        </div>
      ))}
      {message && <p role="status">{message}</p>}
    </fieldset>
  )
}

export const TaskCleanup = ({ roots }: { roots: readonly string[] }) => (
  <Fold summary="Очистка копий">
    <Candidates roots={roots} />
  </Fold>
)
