/** The next step towards a program that is missing. */
export interface InstallStep {
  /** A line for the user's shell. */
  command?: string
  /** Where to read how, when no line would work. */
  site?: string
  /** What the step installs, when the program itself needs that first. */
  first?: string
}

export function installSentence({ command, site, first }: InstallStep): string {
  if (!command && !site) return ''
  const how = command ? `командой ${command}` : `со страницы ${site}`
  return first ? `Сначала установите ${first} ${how}` : `Установите его ${how}`
}
