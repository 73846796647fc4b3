import { isInTurn, programInTerminal } from '#pages/model/statuses'
import { begunText, unsentLine, unsentText } from '#pages/programs/terminal'
import { unreleasedLines } from '#pages/project/git'
import { isTerminalKind, type Pane } from '#shared/window/state'

async function lostWith(pane: Pane): Promise<string[]> {
  if (!isTerminalKind(pane.agent)) return []
  const [program, text] = await Promise.all([
    programInTerminal(pane),
    begunText(pane.id).then((whole) => whole || unsentText(pane.id)),
  ])
  return [
    isInTurn(pane.id) ? `В панели «${pane.title}» прерван агент: он ещё работал или ждал ответа.` : '',
    ...(program ? [`В панели «${pane.title}» завершилось то, что ещё выполнялось: ${program}.`] : []),
    ...(program === undefined ? [`Не удалось узнать, выполнялось ли что-нибудь в панели «${pane.title}».`] : []),
    unsentLine(pane, text),
  ]
}

/**
 * What goes with panes that an agent closes. The user is asked about it when he closes them himself; here he is told. To be
 * called before.
 */
export async function lostWithPanes(panes: readonly Pane[]): Promise<string> {
  const [unreleased, lost] = await Promise.all([
    unreleasedLines(panes.map(({ id }) => id)),
    Promise.all(panes.map(lostWith)),
  ])
  return [lost.flat().filter(Boolean).join('\n'), unreleased].filter(Boolean).join('\n\n')
}
