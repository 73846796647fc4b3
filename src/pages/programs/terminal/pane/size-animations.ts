const SIZE_PROPS = [
  'width',
  'height',
  'left',
  'top',
  'right',
  'bottom',
  'inset',
  'flex',
  'flexBasis',
  'flexGrow',
  'flexShrink',
]

function resizes({ effect }: Animation): boolean {
  try {
    return (effect as KeyframeEffect).getKeyframes().some((frame) => SIZE_PROPS.some((name) => name in frame))
  } catch {
    // What can't be read may resize.
    return true
  }
}

/** The running animations that change an element's size, its own and those around it. */
export function resizingAnimations(element: HTMLElement): Animation[] {
  const found: Animation[] = []
  for (let at: Element | null = element; at && at !== document.body; at = at.parentElement) {
    found.push(...(at.getAnimations?.() ?? []).filter((one) => one.playState === 'running' && resizes(one)))
  }
  return found
}
