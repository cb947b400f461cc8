/** With this switch, the packaged executable is the local sidecar. */
export const LOCAL_SIDECAR = '--local-sidecar';
