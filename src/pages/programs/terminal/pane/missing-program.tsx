import { useState } from 'react'
import { Button } from '#pages/kit/ui'
import { InstallHelp, installInTerminal, useEnginesStore, useInstalling } from '#pages/model/programs'
import { harnessLabel } from '#shared/programs/harness'

interface Props {
  program: string
  workspaceId: string
  onStart(): void
}

/** In the place of a program that is not installed: from here one comes to it without knowing any command. */
export function MissingProgram({ program, workspaceId, onStart }: Props) {
  const { engines, loading, detect } = useEnginesStore()
  /** The last look found nothing new. */
  const [inVain, setInVain] = useState(false)
  const install = engines.find(({ id }) => id === program)?.install
  const installing = useInstalling(install?.command)
  const label = harnessLabel(program)
  const next = install?.first ?? label

  async function lookAgain() {
    await detect(true)
    const { found, install: now } = useEnginesStore.getState().engines.find(({ id }) => id === program) ?? {}
    if (found) onStart()
    // What the program needs may be there by now: then the next step shows.
    else setInVain(now?.command === install?.command)
  }

  function advice(): string {
    if (!installing) return `После установки нажмите «Проверить снова»: ${label} откроется здесь.`
    if (!inVain || loading) return 'Установка идёт в терминале рядом. Когда она закончится, нажмите «Проверить снова».'
    return `${next} пока не найден. Дождитесь конца установки, а если в терминале рядом ошибка, повторите её.`
  }
  function start(command: string) {
    setInVain(false)
    installInTerminal(workspaceId, command)
  }
  return (
    <section className="terminal-missing" aria-label={`${label} не установлен`}>
      <h2>{label} ещё не установлен</h2>
      {install && <InstallHelp {...install} onInstall={installing && !inVain ? undefined : start} />}
      <p role="status">{advice()}</p>
      <Button kind={installing ? 'primary' : 'plain'} icon="refresh" disabled={loading} onClick={lookAgain}>
        {loading ? 'Проверяем…' : 'Проверить снова'}
      </Button>
    </section>
  )
}
