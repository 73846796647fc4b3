import { useEffect, useState } from 'react'
import { askUser, Dialog, Hint, Notice } from '#pages/kit/ui'
import { setTyped, typedIn } from '#pages/model/chats'
import { objectOrEmpty, parsedOrNothing } from '#shared/base'
import { parseBrowserScenario, type SavedBrowserScenario } from '#shared/browser'
import type { PaneToolProps } from '../tool-props.ts'
import { CheckEditor } from './check-editor.tsx'
import { CheckResults } from './check-results.tsx'
import { RunForm } from './run-form.tsx'
import { draftOf, type ScenarioDraft, scenarioOf } from './steps.ts'
import { useChecks } from './use-checks.ts'
import '../tool-columns.css'
import './checks.css'

const newDraft = (title: string, rest: Pick<ScenarioDraft, 'startUrl' | 'origins' | 'mobile'>): ScenarioDraft => ({
  ...rest,
  title,
  id: crypto.randomUUID(),
  steps: [],
})

/** Steps that were put together and not saved: they wait for the next time that the checks are opened. */
interface Unsaved {
  draft: ScenarioDraft
  digest?: string
}

/** Repeatable checks of the site in the pane. They run in a browser of their own, also while this is closed. */
export function BrowserChecks({ state, onClose }: PaneToolProps) {
  const { paneId, activeTabId, tabs } = state
  const checks = useChecks()
  const place = `check:${paneId}`
  const [kept] = useState(() => objectOrEmpty(parsedOrNothing(typedIn(place))) as Partial<Unsaved>)
  const [draft, setDraft] = useState(() => {
    if (kept.draft) return kept.draft
    const startUrl = tabs.find(({ id }) => id === activeTabId)?.url ?? ''
    return newDraft('Проверка приложения', { startUrl, origins: '', mobile: false })
  })
  /** What the draft equals now, and the version it began with. */
  const [saved, setSaved] = useState<SavedBrowserScenario>()
  const [digest, setDigest] = useState(kept.digest)
  const isUnsaved = !saved && draft.steps.length > 0
  useEffect(
    () => setTyped(place, isUnsaved ? JSON.stringify({ draft, digest } satisfies Unsaved) : ''),
    [place, isUnsaved, draft, digest],
  )

  function change(next: Partial<ScenarioDraft>) {
    setDraft((now) => ({ ...now, ...next }))
    setSaved(undefined)
  }
  function take(scenario: SavedBrowserScenario) {
    setDraft(draftOf(scenario.scenario))
    setSaved(scenario)
    setDigest(scenario.digest)
  }
  function begin() {
    change(newDraft('Новая проверка', draft))
    setDigest(undefined)
  }
  async function leave(next: () => void) {
    const question = { text: 'Сценарий не сохранён. Отбросить его?', confirm: 'Отбросить', danger: true }
    if (isUnsaved && !(await askUser(question))) return
    setTyped(place, '')
    next()
  }
  async function save() {
    const answer = await yelto.browserChecksSave(parseBrowserScenario(scenarioOf(draft)), digest ?? '')
    setSaved(answer)
    setDigest(answer?.digest)
    await checks.reload()
  }

  return (
    <Dialog title="Проверки приложения" width={1080} sticky onClose={() => checks.busy || leave(onClose)}>
      <Hint>
        Повторяемый сценарий без модели. Отдельная сессия без Ваших логинов. Действия могут отправлять формы; снимки
        останутся локально.
      </Hint>
      {/* All controls rest while a request runs. */}
      <fieldset className="tool-columns" disabled={checks.busy}>
        <div>
          <CheckEditor
            checks={checks}
            draft={draft}
            saved={saved}
            readTargets={async () => (await yelto.browserChecksTargets(paneId, activeTabId)) ?? []}
            onChange={change}
            onChoose={(scenario) => leave(() => take(scenario))}
            onNew={() => leave(begin)}
            onSave={() => checks.act(save)}
          />
          {saved && <RunForm key={`${saved.scenario.id} ${saved.digest}`} checks={checks} saved={saved} />}
        </div>
        <CheckResults checks={checks} />
      </fieldset>
      {checks.error && <Notice kind="fail">{checks.error}</Notice>}
    </Dialog>
  )
}
