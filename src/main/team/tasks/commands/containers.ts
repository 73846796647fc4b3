const OPTIONS = String.raw`(?:\s+-\S+(?:\s+[^-\s]\S*)?)*`
/** They speak to the server in their container, and run none of the project's code. */
const CLIENTS = String.raw`(?:psql|pg_\w+|createdb|dropdb|mysql(?:admin)?|mariadb(?:-admin)?|mongo(?:sh)?|redis-cli|sqlcmd)`

/** Also with `compose` and with options before the command. */
const ofDocker = (command: string) =>
  new RegExp(String.raw`\b(?:docker|podman)(?:-compose|\s+compose|\s+container)?${OPTIONS}\s+${command}`)

const ENTERS = [
  ofDocker(String.raw`exec(?!${OPTIONS}\s+\S+\s+(?:\S*/)?${CLIENTS}(?![\w-]))\s`),
  // Laravel's Sail runs all its commands but these in the container.
  new RegExp(String.raw`\bbin/sail\s+(?!(?:up|down|build|run|${CLIENTS})(?![\w-]))\w`),
]
const STARTS = [
  ofDocker(String.raw`(?:up\b|run\s[^|;&\n]*(?<=\s)(?:-\w*d\w*|--detach)\s)`),
  /\b(?:make|just|task|sail)\s+up\b/,
]

/**
 * Whether some command runs in a container that ran before the check. The user's own has his main folder mounted, so that tests in
 * it pass whatever the task has changed.
 */
export const enterOldContainer = (commands: readonly string[]): boolean =>
  commands.some((command) => ENTERS.some((enters) => enters.test(command))) &&
  !commands.some((command) => STARTS.some((start) => start.test(command)))
