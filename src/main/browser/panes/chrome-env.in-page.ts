/**
 * Sign-in pages refuse a browser whose `chrome` object lacks these members. Runs in the page's own world, before its
 * scripts: it must not refer to anything outside itself.
 */
export function chromeEnv(): void {
  try {
    const scope = window as { chrome?: { csi?: unknown } }
    if (typeof scope.chrome?.csi === 'function') return
    const entry = () => performance.getEntriesByType('navigation')[0] as PerformanceNavigationTiming | undefined
    const seconds = (offset = 0) => (performance.timeOrigin + offset) / 1000
    scope.chrome ??= {}
    Object.assign(scope.chrome, {
      loadTimes() {
        const timing = entry()
        const protocol = timing?.nextHopProtocol || 'unknown'
        const multiplexed = protocol === 'h2' || protocol === 'h3'
        return {
          requestTime: seconds(timing?.requestStart),
          startLoadTime: seconds(timing?.startTime),
          commitLoadTime: seconds(timing?.responseStart),
          finishDocumentLoadTime: seconds(timing?.domContentLoadedEventEnd),
          finishLoadTime: seconds(timing?.loadEventEnd),
          firstPaintTime: seconds(timing?.responseEnd),
          firstPaintAfterLoadTime: 0,
          navigationType: timing?.type === 'reload' ? 'Reload' : 'Other',
          wasFetchedViaSpdy: multiplexed,
          wasNpnNegotiated: multiplexed,
          npnNegotiatedProtocol: protocol,
          wasAlternateProtocolAvailable: false,
          connectionInfo: protocol,
        }
      },
      csi: () => ({
        startE: Math.round(performance.timeOrigin),
        onloadT: Math.round(performance.timeOrigin + (entry()?.loadEventEnd ?? 0)),
        pageT: Math.round(performance.now() * 10) / 10,
        tran: 15,
      }),
      app: {
        isInstalled: false,
        InstallState: { DISABLED: 'disabled', INSTALLED: 'installed', NOT_INSTALLED: 'not_installed' },
        RunningState: { CANNOT_RUN: 'cannot_run', READY_TO_RUN: 'ready_to_run', RUNNING: 'running' },
        getDetails: () => null,
        getIsInstalled: () => false,
        installState: (answer?: (state: string) => void) => typeof answer === 'function' && answer('not_installed'),
        runningState: () => 'cannot_run',
      },
    })
  } catch {
    // A failure here must never break a page.
  }
}
