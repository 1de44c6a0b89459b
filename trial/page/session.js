// Who is signed in. Survives a reload of this page, during which the program stays signed in.

export const getMyId = () => sessionStorage.userId;

export const openSession = (userId) => { sessionStorage.userId = userId; };

export const closeSession = () => sessionStorage.removeItem('userId');
