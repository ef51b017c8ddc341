/** Music into files: what the export flows ask of the second engine, one step after another. */
import { answering, asJson } from '../door';
import type { Offline } from '../exports/offline';
import { idOf, idOrNone, numberOf } from '../fault';
import type { Descriptors } from '../files/descriptors';
import type { ProjectStore } from '../store/store';

/**
 * Thin entries over one Offline object, which keeps the state between calls. Numbers pass through
 * numberOf with their limits, and descriptors are exchanged for writers here, so Offline gets
 * writers and not descriptor numbers.
 */
export function exportActions(offline: Offline, store: ProjectStore, descriptors: Descriptors) {
  return answering({
    offlineInit: (rate: number) => offline.init(numberOf(rate, 8000, 192000)),
    offlineDestroy: () => offline.destroy(),
    // Takes the project that `store.asked` gives at the moment of this call.
    offlineLoadProjectFromStore: () => offline.load(store.asked.project),
    offlineStartSong: () => offline.arm(['armSong']),
    offlineStartPattern: (pattern: string, track: string) =>
      offline.arm(['armPattern', idOf('pat', pattern), idOrNone('pad', track)]),
    // Both the track and the lane may stand for none: the id may be empty, and the lane's lower
    // limit is -1 instead of 0.
    offlineStartSongStem: (track: string, lane: number) =>
      offline.arm(['armStem', idOrNone('pad', track), numberOf(lane, -1)]),
    // Compared strictly, so a 1 or the text "true" counts as off.
    offlineSetMasterBypass: (on: boolean) => offline.setBypass(on === true),

    offlineSongLengthFrames: () => offline.length(),
    offlineMeasureTailFrames: (_body: number, most: number) => offline.tail(numberOf(most, 0)),
    // Answers at once with what the object holds, so it can be asked repeatedly while a
    // measurement runs.
    offlineMeasureProgress: () => offline.measured,

    offlineSetFadeOut: (total: number, frames: number) => offline.setFade(numberOf(total, 0), numberOf(frames, 0)),
    offlineInitFd: (fd: number, total: number, rate: number, bits: number) =>
      offline.open(descriptors.takeWriter(fd), numberOf(total, 0), numberOf(rate, 8000, 192000), bits),
    offlineRenderSpanToFd: (frames: number) => offline.render(numberOf(frames, 0)),
    offlineRenderedFrames: () => offline.written,
    offlineClippedSamples: () => offline.clipped,
    offlineCancelRender: () => offline.cancel(),
    offlineCloseFd: () => offline.close(),

    exportMidiToFd: (fd: number) => offline.writeMidi(descriptors.takeWriter(fd)),

    // Only a grouping of 1 gives true. The plan is made from the project asked for now, not from
    // the one that offlineLoadProjectFromStore passed on earlier.
    stemPlan: (grouping: number) => asJson(offline.planStems(store.asked.project, numberOf(grouping, 0, 1) === 1)),
    stemsRelease: () => offline.releaseStems(),
  });
}
