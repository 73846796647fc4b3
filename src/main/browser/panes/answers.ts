// What the page of a tab may do beyond itself: open windows, save files, ask for a login, show dialogs.

import type { Agents } from './agents/agents.ts'
import { noteForAgent } from './agents/notes.ts'
import type { DownloadListener } from './downloads.ts'
import { createExternalRequests, type ExternalDeps } from './external.ts'
import { FROM_FILE, REFUSED } from './file-pages.ts'
import { createWindowRule, type WindowRuleDeps } from './popups.ts'
import { askForLogin, askInTab, createPageDialogs, type LoginQuestionDeps } from './questions.ts'
import { activeTab, humanFacing, type TabPlace } from './records.ts'
import type { PageAnswers } from './views.ts'

export interface AnswersDeps extends ExternalDeps, WindowRuleDeps, LoginQuestionDeps {
  answerForAgent: Agents['answerDialog']
}

export function createAnswers(deps: AnswersDeps) {
  return function answersFor(place: TabPlace): PageAnswers {
    const { pane, tab } = place
    const onExternal = createExternalRequests(deps, place)
    const listener: DownloadListener = {
      notify: (text) => deps.showNotice(pane, text),
      note: (text) => noteForAgent(tab, text),
    }
    const windows = createWindowRule(deps, place, onExternal, listener)
    const dialogs = createPageDialogs(deps.dialogs)
    return {
      handlers: {
        windowOpen: windows.windowOpen,
        download: (download) => deps.onDownload(download, humanFacing(place) ? pane.owner : undefined, listener),
        login: askForLogin(deps, place),
        dialog: async (question, signal) =>
          deps.answerForAgent(place, question, signal) ?? askInTab(place, dialogs, question, signal),
      },
      follow(view) {
        view.surface.on('gesture', (writes) => {
          Object.assign(tab, { usedByHuman: true, isTouched: true, humanAt: Date.now() })
          if (writes) Object.assign(tab, { writtenAt: Date.now(), hasWriting: true })
          windows.noteGesture(writes)
        })
        view.surface.on('blur', windows.noteLeft)
        view.on('external', onExternal)
        view.on('message', (_world, text) => {
          if (text === REFUSED && tab === activeTab(pane)) deps.showNotice(pane, FROM_FILE)
        })
        view.on('navigated', ({ sameDocument }) => sameDocument || dialogs.reset())
      },
    }
  }
}
