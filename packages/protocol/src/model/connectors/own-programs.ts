// How a connector's page names what comes with the application, so that the same page works on every computer.

/** The only command under which a connector's program gets the application's own runtime. */
export const OWN_RUNTIME = 'node';

/** Stands in an argument for the folder of the application's own connector programs. */
export const SERVERS_PLACEHOLDER = '${__cvl_servers__}';
