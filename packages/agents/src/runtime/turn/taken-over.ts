/** The reason with which a run is aborted whose work goes on elsewhere. It must leave no end of its own behind. */
export const RUN_TAKEN_OVER = 'taken-over';

export const wasTakenOver = (signal: AbortSignal): boolean => signal.aborted && signal.reason === RUN_TAKEN_OVER;
