// How recovery copies, crashes and reports are put into words, the same wherever they are read.

export interface IncidentFacts {
  readonly at: number;
  /** Empty when only the process's exit was seen: nobody was left to say what it was doing. */
  readonly activity?: string;
}

const DOING: Readonly<Record<string, string>> = { playing: ' while playing', stopped: ' while it was stopped' };

export function incidentWhen(ms: number): string {
  const when = new Date(ms);
  const day = when.toLocaleDateString(undefined, { day: 'numeric', month: 'short' });
  const time = when.toLocaleTimeString(undefined, { hour: '2-digit', minute: '2-digit' });
  return `${day} at ${time}`;
}

export function incidentSentence({ at, activity = '' }: IncidentFacts): string {
  const doing = Object.hasOwn(DOING, activity) ? DOING[activity] : '';
  return `It stopped on ${incidentWhen(at)}${doing}. Sending a report helps me fix it.`;
}

export function reportContainsLine(hasTrace: boolean): string {
  const facts =
    'app version, your device model, browser and language, screen size, memory and storage, audio settings, ' +
    'what the app was doing, how big your project is';
  return `The report contains: ${facts}${hasTrace ? ' and a crash trace.' : '.'}`;
}

export function pinWhen(ms: number): string {
  return new Date(ms).toLocaleString();
}
