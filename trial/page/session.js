// Who is signed in. Survives a reload of this page, during which the program stays signed in. A window beside the main
// one is told when it opens.

export const getMyId = () => window._kelInitData?.loginUserId ?? sessionStorage.userId;

export const openSession = (userId) => { sessionStorage.userId = userId; };

export const closeSession = () => sessionStorage.removeItem('userId');
