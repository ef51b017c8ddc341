/**
 * Auditioning: sounds and steps that are heard as if they were the project's, until they are kept or put back. The
 * session remembers what it replaced; whatever else the player does meanwhile is the project's own and stays.
 */
import type { PatternId, Project, TrackId, VoiceOverride } from '../../../vocabulary';
import { withoutPad } from './edits/tracks';
import { emptyStep, padRecord, stepRecord } from './records';
import { withoutNewUnplayed } from './sounds';
import { homeOf, same, withCell, withPad, withSteps } from './tree';
import { withVoice } from './voices';

export type Piece =
  | { readonly kind: 'voice'; readonly track: TrackId }
  /** A track that the session itself has made. */
  | { readonly kind: 'made'; readonly track: TrackId }
  | { readonly kind: 'override'; readonly pattern: PatternId; readonly track: TrackId; readonly step: number }
  | { readonly kind: 'cells'; readonly pattern: PatternId; readonly track: TrackId };

const stepsIn = (project: Project, pattern: PatternId, track: TrackId) => project.cells[pattern]?.[track] ?? [];

function withOverrideOf(
  project: Project,
  piece: Extract<Piece, { kind: 'override' }>,
  override?: VoiceOverride,
): Project {
  const { pattern, track, step: at } = piece;
  const steps = stepsIn(project, pattern, track);
  if (same(steps[at]?.voiceOverride, override)) return project;
  const step = stepRecord({ ...emptyStep, ...steps[at], voiceOverride: override });
  return withSteps(project, pattern, track, withCell(steps, at, step));
}

/** One piece as it was in `found`, all else as it is now. What is gone on either side is left alone. */
function putBackPiece(now: Project, found: Project, piece: Piece): Project {
  const { track } = piece;
  const home = homeOf(now, track);
  if (!home) return now;
  if (piece.kind === 'made') return withoutPad(now, track);
  const before = found.kits[home]?.pads[track];
  if (!before) return now;
  if (piece.kind === 'voice') {
    const pad = withVoice(now.kits[home].pads[track], before);
    return withPad(now, track, padRecord({ ...pad, ccMap: before.ccMap, nextModId: before.nextModId }));
  }
  const { pattern } = piece;
  if (!now.cells[pattern] || !found.cells[pattern]) return now;
  if (piece.kind === 'cells') return withSteps(now, pattern, track, stepsIn(found, pattern, track));
  return withOverrideOf(now, piece, stepsIn(found, pattern, track)[piece.step]?.voiceOverride);
}

/** Branches that read as they did are the old objects again: a cancelled audition is no change. */
function settled(next: Project, before: Project): Project {
  const names = Object.keys(next) as (keyof Project)[];
  const branches = names.map((name) => [name, same(next[name], before[name]) ? before[name] : next[name]]);
  return branches.every(([name, branch]) => branch === before[name as keyof Project])
    ? before
    : Object.fromEntries(branches);
}

export class PreviewSession {
  private readonly pieces: { readonly piece: Piece; found: Project }[] = [];
  private last: { readonly tree: Project; readonly back: Project } | null = null;

  /** Called before each change of the session; the first sight of a piece is what it goes back to. */
  remember(piece: Piece, found: Project): void {
    this.last = null;
    if (!this.pieces.some((known) => same(known.piece, piece))) this.pieces.push({ piece, found });
  }

  /** Lays what keys have played over what is put back, too. */
  carry(played: (tree: Project) => Project): void {
    this.last = null;
    for (const piece of this.pieces) piece.found = played(piece.found);
  }

  putBack(tree: Project): Project {
    if (this.last?.tree === tree) return this.last.back;
    const [first] = this.pieces;
    let back = this.pieces.reduceRight((now, { piece, found }) => putBackPiece(now, found, piece), tree);
    back = settled(withoutNewUnplayed(back, first.found.samples), first.found);
    this.last = { tree, back };
    return back;
  }
}
