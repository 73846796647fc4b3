import { Component, type ErrorInfo, type ReactNode } from 'react'
import { holdWindow, reloadPage, reportCrash } from '#pages/kit/system'

interface State {
  failure?: { error: unknown }
}

/** Covers the window with the reason when the page cannot draw itself; only a reload leads out. */
export class ErrorBoundary extends Component<{ children: ReactNode }, State> {
  override state: State = {}

  static getDerivedStateFromError(error: unknown): State {
    return { failure: { error } }
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    reportCrash('drawing', error, `\n${componentStack ?? ''}`)
    // Browser views lie above the page and would hide the message.
    yelto.browserHideAll()
    // What held the window while agents work has gone with the page.
    holdWindow(() => true)
  }

  override render() {
    const { failure } = this.state
    if (!failure) return this.props.children
    const { error } = failure
    const known = error instanceof Error ? error : undefined
    return (
      <main className="page-failure" role="alert">
        <h1>YeltoCode — ошибка интерфейса</h1>
        <p>
          Произошёл сбой при отрисовке. Терминалы и агенты продолжают работать. Нажмите «Перезагрузить»; если
          повторяется — пришлите текст ниже. Детали записаны в crash.log.
        </p>
        <p className="page-failure-reason">{known?.message || String(error)}</p>
        <details>
          <summary>Подробнее</summary>
          <pre>{known?.stack || String(error)}</pre>
        </details>
        <button type="button" onClick={reloadPage}>
          Перезагрузить
        </button>
      </main>
    )
  }
}
