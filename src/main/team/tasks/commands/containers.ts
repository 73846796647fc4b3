/** `docker exec`, also with `compose` and with options before `exec`. */
const ENTERS = /\b(?:docker|podman)(?:-compose|\s+compose|\s+container)?(?:\s+-\S+(?:\s+[^-\s]\S*)?)*\s+exec\s/
const STARTS = /\b(?:docker|podman)\b[^|;&\n]*\s(?:up\b|run\s[^|;&\n]*(?<=\s)(?:-\w*d\w*|--detach)\s)/

/**
 * Whether some command runs in a container that ran before the check. The user's own has his main folder mounted, so that tests in
 * it pass whatever the task has changed.
 */
export const enterOldContainer = (commands: readonly string[]): boolean =>
  commands.some((command) => ENTERS.test(command)) && !commands.some((command) => STARTS.test(command))
