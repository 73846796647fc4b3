import { useEffect, useState } from 'react'
import { Button } from '#pages/kit/ui'
import { InstallHelp, installInTerminal, useEnginesStore, useInstalling } from '#pages/model/programs'
import { harnessLabel } from '#shared/programs/harness'

interface Props {
  program: string
  workspaceId: string
  onStart(takesKeyboard: boolean): void
}

const isKeyboardIn = (paneId: string): boolean =>
  Boolean(document.activeElement?.closest(`[data-pane-id="${CSS.escape(paneId)}"]`))

/** In the place of a program that is not installed: from here one comes to it without knowing any command. */
export function MissingProgram({ program, workspaceId, onStart }: Props) {
  const { engines, loading, detect } = useEnginesStore()
  /** The last look found nothing new. */
  const [inVain, setInVain] = useState(false)
  const { install, found } = engines.find(({ id }) => id === program) ?? {}
  /** At the last look it was still there. */
  const [wasThere] = useState(found !== false)
  const installing = useInstalling(install?.command, lookAgain)
  const label = harnessLabel(program)
  const next = install?.first ?? label

  /** `terminalId`: of the terminal that has just finished. Who types elsewhere meanwhile goes on there. */
  async function lookAgain(terminalId?: string) {
    await detect(true)
    const { found: isThere, install: now } = useEnginesStore.getState().engines.find(({ id }) => id === program) ?? {}
    if (isThere) onStart(!terminalId || isKeyboardIn(terminalId))
    // What the program needs may be there by now: then the next step shows.
    else setInVain(now?.command === install?.command)
  }

  useEffect(() => {
    if (wasThere) void detect(true)
  }, [wasThere, detect])

  function advice(): string {
    if (!installing) return `После установки нажмите «Проверить снова»: ${label} откроется здесь.`
    if (!inVain || loading) {
      const then = install?.first ? 'появится следующий шаг' : `откроется ${label}`
      const password = install?.command?.startsWith('sudo ')
        ? 'Если там спросят пароль, наберите тот, с которым входите в компьютер (буквы не видны), и нажмите Enter. '
        : ''
      return `Установка идёт в терминале рядом. ${password}Когда она закончится, здесь ${then}. Если этого не случится, нажмите «Проверить снова».`
    }
    return `${next} пока не найден. Если в терминале рядом ошибка, в ней сказано, чего не хватает: чаще всего интернета или места на диске. Потом нажмите «Установить» ещё раз.`
  }
  function start(command: string) {
    setInVain(false)
    void installInTerminal(workspaceId, command)
  }
  return (
    <section className="ui-state terminal-missing" aria-label={`${label} не установлен`}>
      <h2>{label} не установлен</h2>
      {install && <InstallHelp {...install} onInstall={installing && !inVain ? undefined : start} />}
      <p role="status">{advice()}</p>
      <Button kind={installing ? 'primary' : 'plain'} icon="refresh" disabled={loading} onClick={() => lookAgain()}>
        {loading ? 'Проверяю…' : 'Проверить снова'}
      </Button>
    </section>
  )
}
